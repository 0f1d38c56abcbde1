#include "castwarden/model/source.h"

#include <algorithm>
#include <arpa/inet.h>

#include "glib_support/log.h"

namespace castwarden {

namespace {

constexpr int first_reserved_port = 5000, last_reserved_port = 5007;

const char* missing_property(const SourceConfig& source) {
  if (!source.multicast()) return nullptr;
  if (source.label.empty()) return "Label";
  if (source.ip_address.empty()) return "IP address";
  return source.port == 0 ? "Port" : nullptr;
}

}  // namespace

bool label_fits(std::string_view label) {
  return std::size_t(g_utf8_strlen(label.data(), label.size())) <= longest_label;
}

Checked<> check_label(std::string_view label) {
  if (label_fits(label)) return {};
  return refuse(fmt::format("Invalid label: too many characters, maximum {} characters allowed", longest_label));
}

Checked<> check_ip_address(const SourceConfig& source, const std::string& address) {
  unsigned char bytes[sizeof(in6_addr)];
  if (::inet_pton(AF_INET, address.c_str(), bytes) != 1) {
    const bool version_6 = ::inet_pton(AF_INET6, address.c_str(), bytes) == 1;
    return refuse(version_6 ? "IPv6 is not supported, use IPv4 instead" : "Invalid IP address");
  }
  if (source.multicast() && (bytes[0] < 224 || bytes[0] > 239))
    return refuse(
        "IP address is not a valid multicast address. Address must be in the range of 224.0.0.0 - 239.255.255.255");
  return {};
}

Checked<> check_port(const SourceConfig& source, std::int64_t port) {
  if (port < lowest_port || port > highest_port)
    return refuse(fmt::format("Invalid port: value must be in the range of {}-{}", lowest_port, highest_port));
  if (source.internal() || port < first_reserved_port || port > last_reserved_port) return {};
  std::string why = fmt::format("Invalid port: port values {}-{} are reserved for internal sources",
                                first_reserved_port, last_reserved_port);
  glib_support::log_warning("{}", why);
  return refuse(std::move(why));
}

Checked<> check_srtp_key(std::string_view key) {
  if (!key.empty() && key.size() != 60 && key.size() != 92)
    return refuse("Invalid SRTP key: key must be 60 or 92 characters long");
  if (!std::ranges::all_of(key, [](char c) { return g_ascii_isxdigit(c); }))
    return refuse("Invalid SRTP key: key must be in hexadecimal format");
  return {};
}

Checked<> check_prio(std::int64_t prio) {
  if (prio >= 1 && prio <= most_sources) return {};
  return refuse(fmt::format("Invalid prio: value must be in the range of 1-{}", most_sources));
}

Checked<> validate_source(const SourceConfig& source) {
  if (const char* const property = missing_property(source)) {
    glib_support::log_error("Source '{}' is missing the required property '{}'", source.id, property);
    return refuse(Refusal::Failed);
  }
  Checked<> checked = check_label(source.label);
  if (checked && !source.ip_address.empty()) checked = check_ip_address(source, source.ip_address);
  if (checked) checked = check_port(source, source.port);
  if (checked) checked = check_srtp_key(source.srtp_key);
  if (checked) checked = check_prio(source.prio);
  return checked;
}

}  // namespace castwarden
