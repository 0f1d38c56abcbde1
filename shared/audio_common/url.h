// An absolute URL, parsed and written by the WHATWG URL Standard. An immutable value.
#pragma once

#include <compare>
#include <cstdint>
#include <expected>
#include <optional>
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
  RelativeUrlWithCannotBeABaseBase,
  SetHostOnCannotBeABaseUrl,
  Overflow,
};
std::string_view name(UrlFault fault);  // "EmptyHost"

class Url {
 public:
  static std::expected<Url, UrlFault> parse(std::string_view text);
  // A reference that a page or playlist at this URL holds: "../live.mp3" or an absolute URL.
  std::expected<Url, UrlFault> join(std::string_view reference) const;

  const std::string& text() const { return text_; }  // may hold credentials: not for log lines
  std::string text_without_credentials() const;

  std::string_view scheme() const { return part(0, scheme_end_); }  // lower case, without ":"
  bool is_http() const { return scheme() == "http" || scheme() == "https"; }
  std::string username() const;  // percent-decoded; empty when there is none
  std::string password() const;
  std::string_view host() const { return part(host_begin_, host_end_); }  // an IPv6 address in brackets
  std::optional<std::uint16_t> port() const { return port_; }             // empty where it is the scheme's default
  std::uint16_t port_or_default() const;                                  // 0 where the scheme has none
  std::string_view path() const { return part(path_begin_, path_end_); }  // percent-encoded
  std::string_view query() const;                                         // without "?"
  std::string_view path_and_query() const { return part(path_begin_, query_end_); }

  bool operator==(const Url& other) const { return text_ == other.text_; }
  auto operator<=>(const Url& other) const { return text_ <=> other.text_; }

 private:
  friend class UrlParser;
  std::string_view part(std::uint32_t begin, std::uint32_t end) const {
    return std::string_view(text_).substr(begin, end - begin);
  }

  std::string text_;
  // Places in the text. Without an authority, host and user information are empty.
  std::uint32_t scheme_end_ = 0, user_begin_ = 0, user_end_ = 0, password_end_ = 0, host_begin_ = 0, host_end_ = 0,
                path_begin_ = 0, path_end_ = 0, query_end_ = 0;
  std::optional<std::uint16_t> port_;
  bool has_authority_ = false;
  bool opaque_path_ = false;  // "mailto:x": nothing can be joined to it
};

std::string percent_decode(std::string_view text);

// "Failed to parse URL:\nEmptyHost"
std::expected<Url, std::string> read_url(std::string_view text);

constexpr auto describe(json::As<Url>) {
  return json::text<Url>("a string", read_url, [](const Url& u) { return u.text(); });
}

}  // namespace audio_common
