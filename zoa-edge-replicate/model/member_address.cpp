#include "zoa-edge-replicate/model/member_address.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstdint>
#include <glib.h>
#include <string_view>

#include "base/text.h"

namespace zoa_edge_replicate::model {

namespace {

bool is_ipv6(std::string_view text) {
  in6_addr parsed;
  return !text.contains('\0') && ::inet_pton(AF_INET6, std::string(text).c_str(), &parsed) == 1;
}

bool is_host(std::string_view text) {
  if (text.starts_with('[') && text.ends_with(']')) return is_ipv6(text.substr(1, text.size() - 2));
  const auto fits = [](char c) { return g_ascii_isalnum(c) || c == '-' || c == '.' || c == '_'; };
  return !text.empty() && g_ascii_isalnum(text.front()) && std::ranges::all_of(text, fits);
}

bool is_port(std::string_view text) { return base::whole_number<std::uint16_t>(text).value_or(0) != 0; }

}  // namespace

std::optional<std::string> url_authority(const std::string& address) {
  if (is_ipv6(address)) return '[' + address + ']';
  if (is_host(address)) return address;
  const std::string_view text = address;
  const std::size_t colon = text.rfind(':');
  if (colon != text.npos && is_host(text.substr(0, colon)) && is_port(text.substr(colon + 1))) return address;
  return std::nullopt;
}

}  // namespace zoa_edge_replicate::model
