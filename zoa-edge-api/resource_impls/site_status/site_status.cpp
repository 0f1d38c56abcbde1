#include "zoa-edge-api/resource_impls/site_status/site_status.h"

#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/site_status/records.h"

namespace zoa_edge_api::site_status {

namespace {

std::optional<Uuid> id_of(const std::optional<Reference>& reference) {
  return reference ? std::optional(reference->id) : std::nullopt;
}

SiteStatusDevice status_of(const Device& device, const Uuid& leader, PagingSourceAvailability availability) {
  // Stricter than in the availabilities that the WebSocket tells, where only "lts" is advised against.
  const bool suits = device.id != leader && device.status.compatibility_status == "normal";
  availability.intermediary_device_suitability = suits ? Suitability::Recommended : Suitability::NotRecommended;
  return {device.nice_name, device.id, {device.status, id_of(device.status.site)}, {std::move(availability)}};
}

Result<SiteStatus> build_site_status(const AudioSite& site, const DbReader& db) {
  if (site.sites.empty()) return internal_error("Could not find site.");
  const auto rows = paging_source::get_all(db);
  if (!rows) return passed_on(rows);
  auto collection = paging_source::build_collection(site, *rows, db);
  if (!collection) return passed_on(collection);

  const Site& first = site.sites.front();
  SiteStatus status{.site = {first, first.leader.id, id_of(first.destination_config)},
                    .paging_sources = std::move(*collection)};
  const paging_source::Availabilities availabilities(site, *rows);
  status.devices.reserve(site.devices.size());
  for (const Device& device : site.devices)
    status.devices.push_back(status_of(device, site.sites.back().leader.id, availabilities.build_availability(device)));
  for (const Zone& zone : site.zones) {
    if (zone.has(ZoneTag::Physical))
      status.physical_zones.push_back({zone.id, zone.nice_name, collect_record_ids(zone.child_devices)});
  }
  return status;
}

}  // namespace

Result<std::string> site_status_event(const AudioSite& site, const DbReader& db) {
  const auto status = build_site_status(site, db);
  if (!status) return passed_on(status);
  return json::compact(*status);
}

Task<Reply> SiteStatusResource::get_collection(RequestContext& context) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  auto status = build_site_status(*site, context.db);
  if (status) status->api_version = "1.4";
  co_return reply(status);
}

}  // namespace zoa_edge_api::site_status
