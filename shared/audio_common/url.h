// An absolute URL, parsed and written by the WHATWG URL Standard. An immutable value.
#pragma once

#include <compare>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "json/json.h"

namespace audio_common {

enum class UrlFault : std::uint8_t {
  EmptyHost,
  IdnaError,
  InvalidPort,
  InvalidIpv4Address,
  InvalidIpv6Address,
  InvalidDomainCharacter,
  RelativeUrlWithoutBase,
  Overflow,
};
std::string_view name(UrlFault fault);  // "EmptyHost"

class Url {
 public:
  static std::expected<Url, UrlFault> parse(std::string_view text);

  const std::string& text() const { return text_; }  // may hold credentials: not for log lines
  std::string text_without_credentials() const;

  std::string_view scheme() const { return std::string_view(text_).substr(0, scheme_end_); }  // lower case, without ":"
  bool is_http() const { return scheme() == "http" || scheme() == "https"; }

  bool operator==(const Url& other) const { return text_ == other.text_; }
  auto operator<=>(const Url& other) const { return text_ <=> other.text_; }

 private:
  friend class UrlParser;

  std::string text_;
  // Places in the text; the user information lies between the last two.
  std::uint32_t scheme_end_ = 0, user_begin_ = 0, host_begin_ = 0;
};

std::string percent_decode(std::string_view text);

// "Failed to parse URL:\nEmptyHost"
std::expected<Url, std::string> read_url(std::string_view text);

constexpr auto describe(json::As<Url>) {
  return json::text<Url>("a string", read_url, [](const Url& u) { return u.text(); });
}

}  // namespace audio_common
