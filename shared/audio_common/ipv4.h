// IPv4 addresses as dotted text. A plain value.
#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "json/json.h"

namespace audio_common {

struct Ipv4Address {
  std::array<std::uint8_t, 4> bytes{};

  auto operator<=>(const Ipv4Address&) const = default;
  bool is_multicast() const { return bytes[0] >= 224 && bytes[0] <= 239; }
};

std::string text(const Ipv4Address& address);
// Four decimal numbers without leading zeros.
std::expected<Ipv4Address, std::string> parse_ipv4(std::string_view text);

constexpr auto describe(json::As<Ipv4Address>) {
  return json::text<Ipv4Address>("IPv4 address", parse_ipv4, [](const Ipv4Address& a) { return text(a); });
}

// An address that must be a multicast address: a type of its own, because it reads differently.
struct MulticastAddress {
  Ipv4Address address;

  auto operator<=>(const MulticastAddress&) const = default;
};
std::expected<MulticastAddress, std::string> parse_multicast(std::string_view text);

constexpr auto describe(json::As<MulticastAddress>) {
  return json::text<MulticastAddress>("IPv4 address", parse_multicast,
                                      [](const MulticastAddress& a) { return text(a.address); });
}

}  // namespace audio_common
