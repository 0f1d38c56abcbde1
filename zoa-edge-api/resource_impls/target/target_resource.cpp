#include "zoa-edge-api/resource_impls/target/target_resource.h"

namespace zoa_edge_api::target {

namespace {

enum class Light : std::uint8_t { Ok, Pending, Warning, Error };
constexpr auto describe(json::As<Light>) { return json::names("Light", "ok", "pending", "warning", "error"); }

struct DeviceTargetStatus {
  Light type;
};
constexpr auto describe(json::As<DeviceTargetStatus>) {
  return json::record("DeviceTargetStatus", json::open, json::member("type", &DeviceTargetStatus::type));
}

struct TargetReadProperties {
  ReferenceName type;
  Uuid id;
  std::optional<std::string> nice_name;
  std::optional<DeviceTargetStatus> status;        // of a device
  std::optional<std::vector<Reference>> children;  // of a physical zone
};
constexpr auto describe(json::As<TargetReadProperties>) {
  using json::member;
  using T = TargetReadProperties;
  return json::record("TargetReadProperties", json::open, member("type", &T::type), member("id", &T::id),
                      member("niceName", &T::nice_name), member("status", &T::status, json::omitted),
                      member("children", &T::children, json::omitted));
}

Light light_of(const DeviceStatus& status) {
  if (status.connection_state == "pending") return Light::Pending;
  if (status.connection_state != "online") return Light::Error;
  return status.compatibility_status == "outdated" ? Light::Warning : Light::Ok;
}

TargetReadProperties status_of(const Device& device) {
  return {ReferenceName::Device, device.id, device.nice_name, DeviceTargetStatus{light_of(device.status)}};
}

TargetReadProperties build_target(const Zone& zone) {
  std::vector<Reference> children;
  for (const Reference& child : zone.child_devices) children.push_back({ReferenceName::Device, child.id});
  return {ReferenceName::PhysicalZone, zone.id, zone.nice_name, std::nullopt, std::move(children)};
}

}  // namespace

Task<Reply> TargetResource::get_instance(RequestContext& context, Uuid id) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error(site.error().text());
  if (const Device* device = site->device(id)) co_return json::pretty(status_of(*device));
  const Zone* zone = site->zone(id);
  if (zone && zone->has(ZoneTag::Physical)) co_return json::pretty(build_target(*zone));
  co_return refusal(OperationalApiErrorKind::ResourceInstanceNotFound, "No target exist with the requested id.");
}

Task<Reply> TargetResource::get_collection(RequestContext& context) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return server_error(site.error().text());
  std::vector<TargetReadProperties> targets;
  for (const Device& device : site->devices) targets.push_back(status_of(device));
  for (const Zone& zone : site->zones)
    if (zone.has(ZoneTag::Physical)) targets.push_back(build_target(zone));
  co_return json::pretty(targets);
}

}  // namespace zoa_edge_api::target
