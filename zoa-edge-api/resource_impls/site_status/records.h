// The records of the site status. Where the site file has a reference, they have its id. Plain values.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "zoa-edge-api/records/paging_replies.h"
#include "zoa-edge-api/records/site_records.h"

namespace zoa_edge_api::site_status {

struct SiteStatusSite : Site {
  Uuid leader_id;
  std::optional<Uuid> destination_config_id;
};
constexpr auto describe(json::As<SiteStatusSite>) {
  using json::member;
  using S = SiteStatusSite;
  return json::record("SiteStatusSite", json::open, member("verifyTlsCertificates", &S::verify_tls_certificates),
                      member("srtpEnabled", &S::srtp_enabled), member("niceName", &S::nice_name),
                      member("allowAPICallsOverExternalMQTT", &S::allow_api_calls_over_external_mqtt),
                      member("defaultLocalSourceMapping", &S::default_local_source_mapping),
                      member("leader", &S::leader_id), member("leaderAddress", &S::leader_address),
                      member("leaderSerialNumber", &S::leader_serial_number), member("apiVersion", &S::api_version),
                      member("id", &S::id), member("destinationConfig", &S::destination_config_id),
                      member("owner", &S::owner));
}

struct SiteStatusDeviceStatus : DeviceStatus {
  std::optional<Uuid> site_id;
};
constexpr auto describe(json::As<SiteStatusDeviceStatus>) {
  using json::member;
  using S = SiteStatusDeviceStatus;
  return json::record("SiteStatusDeviceStatus", json::open, member("siteId", &S::site_id),
                      member("connectionState", &S::connection_state), member("ipAddress", &S::ip_address),
                      member("hostName", &S::host_name), member("mac", &S::mac),
                      member("firmwareVersion", &S::firmware_version), member("product", &S::product),
                      member("serialNumber", &S::serial_number),
                      member("storageCapabilities", &S::storage_capabilities),
                      member("compatibilityStatus", &S::compatibility_status), member("soc", &S::soc));
}

struct SiteStatusPagingSource : PagingSourceAvailability {};
constexpr auto describe(json::As<SiteStatusPagingSource>) {
  using json::member;
  using P = SiteStatusPagingSource;
  return json::record("SiteStatusPagingSource", json::open, member("pagingSourceIds", &P::paging_source_ids),
                      member("intermediaryDeviceSuitability", &P::intermediary_device_suitability),
                      member("pagingSourceAvailability", &P::paging_source_availability));
}

struct SiteStatusDevice {
  std::optional<std::string> nice_name;
  Uuid id;
  SiteStatusDeviceStatus status;
  SiteStatusPagingSource paging_source;
};
constexpr auto describe(json::As<SiteStatusDevice>) {
  using json::member;
  using D = SiteStatusDevice;
  return json::record("SiteStatusDevice", json::open, member("niceName", &D::nice_name), member("id", &D::id),
                      member("status", &D::status), member("pagingSource", &D::paging_source));
}

struct SiteStatusPhysicalZone {
  Uuid id;
  std::optional<std::string> name;
  std::vector<Uuid> devices;
};
constexpr auto describe(json::As<SiteStatusPhysicalZone>) {
  using Z = SiteStatusPhysicalZone;
  return json::record("SiteStatusPhysicalZone", json::open, json::member("id", &Z::id), json::member("name", &Z::name),
                      json::member("devices", &Z::devices));
}

struct SiteStatus {
  std::optional<std::string> api_version;  // in the reply only
  SiteStatusSite site;
  std::vector<SiteStatusDevice> devices;
  std::vector<SiteStatusPhysicalZone> physical_zones;
  PagingSourceCollectionReadProperties paging_sources;
};
constexpr auto describe(json::As<SiteStatus>) {
  using json::member;
  using S = SiteStatus;
  return json::record("SiteStatus", json::open, member("apiVersion", &S::api_version, json::omitted),
                      member("site", &S::site), member("devices", &S::devices),
                      member("physicalZones", &S::physical_zones), member("pagingSources", &S::paging_sources));
}

}  // namespace zoa_edge_api::site_status
