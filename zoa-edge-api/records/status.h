// What the site says about the state of a device and of a source. Plain values.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

struct StorageCapabilities {
  std::string id, name;
  bool present = false;
};
constexpr auto describe(json::As<StorageCapabilities>) {
  using S = StorageCapabilities;
  return json::record("StorageCapabilities", json::open, json::member("id", &S::id), json::member("name", &S::name),
                      json::member("present", &S::present));
}

struct DeviceStatus {
  std::optional<Reference> site;
  std::string connection_state;  // "online", "pending", ...
  std::optional<std::string> ip_address, host_name, mac, firmware_version, product, serial_number;
  std::vector<StorageCapabilities> storage_capabilities;
  std::string compatibility_status;  // "normal", "outdated", "lts", ...
  std::optional<std::string> soc;
};
constexpr auto describe(json::As<DeviceStatus>) {
  using json::member;
  using S = DeviceStatus;
  return json::record(
      "DeviceStatus", json::open, member("site", &S::site), member("connectionState", &S::connection_state),
      member("ipAddress", &S::ip_address), member("hostName", &S::host_name), member("mac", &S::mac),
      member("firmwareVersion", &S::firmware_version), member("product", &S::product),
      member("serialNumber", &S::serial_number), member("storageCapabilities", &S::storage_capabilities),
      member("compatibilityStatus", &S::compatibility_status), member("soc", &S::soc));
}

enum class SourceInputType : std::uint8_t { Mic, Line, Software, Internal, Digital };
constexpr auto describe(json::As<SourceInputType>) {
  return json::names("SourceInputType", "mic", "line", "software", "internal", "digital");
}

struct SourceStatus {
  bool active = false;
  std::optional<SourceInputType> connection_type;
  std::optional<bool> input_enabled;
  std::optional<std::vector<std::string>> possible_connection_types;
};
constexpr auto describe(json::As<SourceStatus>) {
  using json::member;
  using S = SourceStatus;
  return json::record("SourceStatus", json::closed, member("active", &S::active),
                      member("connectionType", &S::connection_type), member("inputEnabled", &S::input_enabled),
                      member("possibleConnectionTypes", &S::possible_connection_types));
}

}  // namespace zoa_edge_api
