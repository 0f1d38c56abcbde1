#include "trackvault/tk_shared/player_messages.h"

#include <array>

namespace trackvault::tk_shared::get_next_reply {

std::expected<Address, std::string> read_address(std::string_view text) {
  // In the order of UrlFault.
  static constexpr std::array<std::string_view, 10> descriptions = {
      "empty host",
      "invalid international domain name",
      "invalid port number",
      "invalid IPv4 address",
      "invalid IPv6 address",
      "invalid domain character",
      "relative URL without a base",
      "relative URL with a cannot-be-a-base base",
      "a cannot-be-a-base URL doesn’t have a host to set",
      "URLs more than 4 GB are not supported",
  };
  auto url = Url::parse(text);
  if (url) return Address{std::move(*url)};
  return std::unexpected(fmt::format("invalid value: string {}, expected {}", json::compact(std::string(text)),
                                     descriptions.at(std::size_t(url.error()))));
}

}  // namespace trackvault::tk_shared::get_next_reply
