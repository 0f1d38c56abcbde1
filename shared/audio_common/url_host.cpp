#include "audio_common/url_host.h"

#include <algorithm>
#include <arpa/inet.h>
#include <array>
#include <cstdint>
#include <fmt/format.h>
#include <idn2.h>
#include <memory>
#include <optional>
#include <vector>

#include "base/owned.h"
#include "base/text.h"

namespace audio_common {

namespace {

using Host = std::expected<std::string, UrlFault>;
using Fault = std::unexpected<UrlFault>;

constexpr std::string_view never_in_host{"\0\t\n\r #/:<>?@[\\]^|", 17};

int hex_value(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c |= 0x20;
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

Host parse_ipv6(std::string_view text) {
  std::array<std::uint8_t, 16> bytes;
  if (!text.ends_with(']')) return Fault(UrlFault::InvalidIpv6Address);
  const std::string inner(text.substr(1, text.size() - 2));
  if (inner.find('\0') != inner.npos || ::inet_pton(AF_INET6, inner.c_str(), bytes.data()) != 1)
    return Fault(UrlFault::InvalidIpv6Address);

  std::array<unsigned, 8> pieces;
  for (int i = 0; i < 8; ++i) pieces[i] = bytes[2 * i] << 8 | bytes[2 * i + 1];
  // The first of the longest runs of zeros, two or more, becomes "::".
  int run_begin = 8, run_length = 1;
  for (int i = 0; i < 8; ++i) {
    int length = 0;
    while (i + length < 8 && pieces[i + length] == 0) ++length;
    if (length > run_length) run_begin = i, run_length = length;
  }
  std::string out = "[";
  for (int i = 0; i < 8;) {
    if (i == run_begin) {
      out += "::";
      i += run_length;
      continue;
    }
    if (i > 0 && !out.ends_with(':')) out += ':';
    out += fmt::format("{:x}", pieces[i++]);
  }
  return out + "]";
}

// Decimal, octal behind "0", hexadecimal behind "0x"; capped, which is too large everywhere.
std::optional<std::uint64_t> parse_ipv4_number(std::string_view text) {
  int base = 10;
  if (text.empty()) return std::nullopt;
  if (text.starts_with("0x") || text.starts_with("0X")) {
    base = 16;
    text.remove_prefix(2);
  } else if (text.size() > 1 && text[0] == '0') {
    base = 8;
    text.remove_prefix(1);
  }
  std::uint64_t value = 0;
  for (const char c : text) {
    const int digit = hex_value(c);
    if (digit < 0 || digit >= base) return std::nullopt;
    value = std::min<std::uint64_t>(value * base + digit, 1ull << 40);
  }
  return value;
}

std::vector<std::string_view> split_at_dots(std::string_view domain) {
  auto parts = base::split(domain, '.');
  if (parts.size() > 1 && parts.back().empty()) parts.pop_back();
  return parts;
}

bool ends_in_number(std::string_view last_part) {
  const bool digits = std::ranges::all_of(last_part, base::is_digit);
  return !last_part.empty() && (digits || parse_ipv4_number(last_part));
}

Host parse_ipv4(const std::vector<std::string_view>& parts) {
  if (parts.size() > 4) return Fault(UrlFault::InvalidIpv4Address);
  std::uint64_t address = 0;
  for (std::size_t i = 0; i < parts.size(); ++i) {
    const auto number = parse_ipv4_number(parts[i]);
    const bool last = i + 1 == parts.size();
    // The last number fills all bytes that are left.
    const std::uint64_t limit = last ? 1ull << 8 * (5 - parts.size()) : 256;
    if (!number || *number >= limit) return Fault(UrlFault::InvalidIpv4Address);
    address |= last ? *number : *number << 8 * (3 - i);
  }
  return fmt::format("{}.{}.{}.{}", address >> 24, address >> 16 & 255, address >> 8 & 255, address & 255);
}

Host domain_to_ascii(std::string domain) {
  const std::string lower = base::lower_case(domain);
  const bool plain = std::ranges::all_of(lower, [](unsigned char c) { return c < 0x80; });
  if (plain && !lower.starts_with("xn--") && lower.find(".xn--") == lower.npos) return lower;
  char* ascii = nullptr;
  if (domain.find('\0') != domain.npos) return Fault(UrlFault::InvalidDomainCharacter);
  if (::idn2_to_ascii_8z(domain.c_str(), &ascii, IDN2_NFC_INPUT | IDN2_NONTRANSITIONAL) != IDN2_OK)
    return Fault(UrlFault::IdnaError);
  const base::Owned<char, ::idn2_free> owned(ascii);
  return std::string(ascii);
}

}  // namespace

std::expected<std::string, UrlFault> parse_special_host(std::string_view text) {
  if (text.starts_with('[')) return parse_ipv6(text);
  Host domain = domain_to_ascii(percent_decode(text));
  if (!domain) return domain;
  if (domain->empty()) return Fault(UrlFault::EmptyHost);
  for (const char c : *domain)
    if (static_cast<unsigned char>(c) < ' ' || c == '%' || c == 0x7F || never_in_host.find(c) != never_in_host.npos)
      return Fault(UrlFault::InvalidDomainCharacter);
  const auto parts = split_at_dots(*domain);
  return ends_in_number(parts.back()) ? parse_ipv4(parts) : domain;
}

std::expected<std::string, UrlFault> parse_other_host(std::string_view text) {
  if (text.starts_with('[')) return parse_ipv6(text);
  if (text.find_first_of(never_in_host) != text.npos) return Fault(UrlFault::InvalidDomainCharacter);
  return percent_encode(text, "");
}

std::string percent_encode(std::string_view text, std::string_view characters) {
  std::string out;
  out.reserve(text.size());
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte < ' ' || byte > '~' || characters.find(c) != characters.npos)
      out += fmt::format("%{:02X}", byte);
    else
      out += c;
  }
  return out;
}

std::string percent_decode(std::string_view text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    const bool escaped =
        text[i] == '%' && i + 2 < text.size() && hex_value(text[i + 1]) >= 0 && hex_value(text[i + 2]) >= 0;
    if (!escaped) {
      out += text[i];
      continue;
    }
    out += char(hex_value(text[i + 1]) << 4 | hex_value(text[i + 2]));
    i += 2;
  }
  return out;
}

}  // namespace audio_common
