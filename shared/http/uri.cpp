#include "http/uri.h"

#include "audio_common/url.h"
#include "http/headers.h"

namespace http {

std::string percent_encode(std::string_view text) {
  constexpr std::string_view digits = "0123456789ABCDEF";
  std::string result;
  for (const unsigned char c : text) {
    const bool is_plain = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    if (is_plain)
      result += static_cast<char>(c);
    else
      result += {'%', digits[c >> 4], digits[c & 15]};
  }
  return result;
}

std::optional<std::string> query_value(std::string_view query, std::string_view name) {
  const auto decode = [](std::string_view text) {
    std::string plain;
    for (const char c : text) plain += c == '+' ? ' ' : c;
    return audio_common::percent_decode(plain);
  };
  while (!query.empty()) {
    std::string_view value = take_until('&', query);
    if (decode(take_until('=', value)) == name) return decode(value);
  }
  return std::nullopt;
}

}  // namespace http
