#include "zoa-edge-api/resource_impls/resources.h"

#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"
#include "zoa-edge-api/resource_impls/audio_session/audio_session_resource.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/paging_source_resource.h"
#include "zoa-edge-api/resource_impls/site_status/site_status.h"
#include "zoa-edge-api/resource_impls/target/target_resource.h"
#include "zoa-edge-api/resource_impls/volume_controller/payloads.h"
#include "zoa-edge-api/resource_impls/volume_controller/volume_controller_resource.h"

namespace zoa_edge_api {

namespace {

template <class T, class E>
StateEntry entry(std::string_view path, const std::expected<T, E>& built) {
  if (!built) return {path, std::unexpected(ResponseError(built.error()).text())};
  return {path, json::value(*built)};
}

Result<PagingSourceCollectionReadProperties> paging_sources(const Result<AudioSite>& site,
                                                            const Result<paging_source::Rows>& rows,
                                                            const DbReader& db) {
  if (!site) return passed_on(site);
  if (!rows) return passed_on(rows);
  return paging_source::build_collection_with_active(*site, *rows, db);
}

Result<std::vector<PagingSourceAvailability>> availabilities(const Result<AudioSite>& site,
                                                             const Result<paging_source::Rows>& rows) {
  if (!site) return passed_on(site);
  if (!rows) return passed_on(rows);
  return paging_source::Availabilities(*site, *rows).of_all_devices();
}

}  // namespace

ApiRouter::Resources all_resources() {
  ApiRouter::Resources resources;
  resources.push_back(std::make_unique<paging_source::PagingSourceResource>());
  resources.push_back(std::make_unique<site_status::SiteStatusResource>());
  resources.push_back(std::make_unique<volume_controller::VolumeControllerResource>());
  resources.push_back(std::make_unique<audio_session::AudioSessionResource>());
  resources.push_back(std::make_unique<target::TargetResource>());
  return resources;
}

StateEntry volume_state(const Result<AudioSite>& site) {
  if (!site) return {volume_controller::resource_name, std::unexpected(site.error().text())};
  return entry(volume_controller::resource_name, volume_controller::build_all(*site));
}

std::vector<StateEntry> paging_state(const Result<AudioSite>& site, const DbReader& db) {
  const auto rows = paging_source::get_all(db);
  std::vector<StateEntry> entries;
  entries.push_back(entry("pagingSources", paging_sources(site, rows, db)));
  entries.push_back(entry("pagingSourceAvailabilities", availabilities(site, rows)));
  return entries;
}

std::vector<StateEntry> whole_state(const Result<AudioSite>& site, const DbReader& db) {
  auto entries = paging_state(site, db);
  entries.insert(entries.begin(), volume_state(site));
  return entries;
}

Result<std::vector<ActiveState>> active_states(const AudioSite& site, const DbReader& db) {
  const auto rows = paging_source::get_all(db);
  if (!rows) return passed_on(rows);
  std::vector<ActiveState> states;
  for (const paging_source::Row& row : *rows) states.push_back({row.id, zone_source_flag(site, row.zone_id)});
  return states;
}

}  // namespace zoa_edge_api
