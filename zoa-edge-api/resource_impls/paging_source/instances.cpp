#include "zoa-edge-api/resource_impls/paging_source/instances.h"

#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"

namespace zoa_edge_api::paging_source {

namespace {

// Unlike find_device_source it tells paging from talkback.
const Source* find_matching_source(const AudioSite& site, const Uuid& device, PagingSourceType type) {
  for (const Source* source : site.sources_of_device(device)) {
    if (from_site_source_type(source->full_duplex, source->type) == type) return source;
  }
  return nullptr;
}

}  // namespace

Destinations destinations_of(const Zone& zone) {
  return {collect_record_ids(zone.child_zones), collect_record_ids(zone.child_devices)};
}

Result<PagingSourceReadProperties> build_instance(const AudioSite& site, const Row& row) {
  const auto chain = find_paging_zone_selection_chain(site, row.zone_id, row.source_type);
  if (!chain) return passed_on(chain);
  const PagingKind& kind = kind_of(row.source_type);
  const SoundChoice sound = sound_choice_of(row, *chain);
  PagingSourceReadProperties instance{.id = row.id,
                                      .owner = chain->zone->owner,
                                      .nice_name = chain->zone->nice_name,
                                      .sound_profile = sound.sound_profile,
                                      .latency = sound.latency,
                                      .type = row.source_type};
  if (!kind.is.talkback) instance.options.destinations = destinations_of(*chain->zone);

  if (const ExternalSource* const external = chain->external_source) {
    instance.prio = chain->selection->prio;
    instance.gain_offset = external->gain_offset;
    instance.options.external_rtp_host = {external->host().address, external->host().port};
    return instance;
  }

  const auto device = device_id_of(row);
  if (!device) return passed_on(device);
  const Source* const source = find_matching_source(site, *device, row.source_type);
  if (!source) return internal_error("Device {} have no registered {} source", text(*device), kind.display_name);
  const SourceSelection* const selection = site.selection_of_source(source->id);
  if (!selection) return internal_error("Source {} not referenced by any source selection", text(source->id));
  instance.prio = selection->prio;
  instance.gain_offset = source->gain_offset;
  instance.options.device_id = *device;
  if (kind.shows_input_enabled())
    instance.options.input_enabled = source->status && source->status->input_enabled == true;
  return instance;
}

Result<PagingSourceCollectionReadProperties> build_collection(const AudioSite& site, const Rows& rows,
                                                              const PagingSourceCollectionData& defaults) {
  PagingSourceCollectionReadProperties collection;
  collection.instances.reserve(rows.size());
  for (const Row& row : rows) {
    auto instance = build_instance(site, row);
    if (!instance) return passed_on(instance);
    collection.instances.push_back(std::move(*instance));
  }
  if (!defaults.default_latency) return missing_default("latency");
  if (!defaults.default_sound_profile) return missing_default("sound profile");
  collection.default_latency = *defaults.default_latency;
  collection.default_sound_profile = *defaults.default_sound_profile;
  return collection;
}

Result<PagingSourceCollectionReadProperties> build_collection(const AudioSite& site, const Rows& rows,
                                                              const DbReader& db) {
  return build_collection(site, rows, get_collection_defaults(db).value_or(built_in_defaults));
}

Result<PagingSourceCollectionReadProperties> build_collection_with_active(const AudioSite& site, const Rows& rows,
                                                                          const DbReader& db) {
  auto collection = build_collection(site, rows, db);
  for (std::size_t i = 0; collection && i < rows.size(); ++i) {
    collection->instances[i].active = zone_source_flag(site, rows[i].zone_id, rows[i].source_type);
  }
  return collection;
}

}  // namespace zoa_edge_api::paging_source
