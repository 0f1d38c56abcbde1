#include "audio_common/ipv4.h"

#include <arpa/inet.h>
#include <fmt/format.h>

namespace audio_common {

std::string text(const Ipv4Address& address) { return fmt::format("{}", fmt::join(address.bytes, ".")); }

std::expected<Ipv4Address, std::string> parse_ipv4(std::string_view text) {
  Ipv4Address address;
  const std::string terminated(text);
  // inet_pton reads up to a zero byte, which is no part of an address.
  if (terminated.find('\0') != terminated.npos || ::inet_pton(AF_INET, terminated.c_str(), address.bytes.data()) != 1)
    return std::unexpected("invalid IPv4 address syntax");
  return address;
}

std::expected<MulticastAddress, std::string> parse_multicast(std::string_view text) {
  const auto address = parse_ipv4(text);
  if (!address) return std::unexpected(address.error());
  if (!address->is_multicast())
    return std::unexpected("address is not in multicast range (224.0.0.0 - 239.255.255.255)");
  return MulticastAddress{*address};
}

}  // namespace audio_common
