#include "zoa-edge-api/resource_impls/paging_source/instances.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/records/paging_kinds.h"

namespace zoa_edge_api::paging_source {

Destinations destinations_of(const Zone& zone) {
  return {collect_record_ids(zone.child_zones), collect_record_ids(zone.child_devices)};
}

void log_unshown(const Row& row, const CallServiceError& why) {
  audio_common::log::error("zoa_dezu_api::resource_impls::paging_source", "Paging source {} can't be shown: {}",
                           text(row.id), why.text());
}

Result<PagingSourceReadProperties> build_instance(const AudioSite& site, const Row& row) {
  const auto chain = find_paging_zone_selection_chain(site, row.zone_id, row.source_type);
  if (!chain) return passed_on(chain);
  const PagingKind& kind = kind_of(*chain->type());
  const SoundChoice sound = sound_choice_of(row, *chain);
  PagingSourceReadProperties instance{.id = row.id,
                                      .owner = chain->zone->owner,
                                      .prio = chain->selection->prio,
                                      .nice_name = chain->zone->nice_name,
                                      .sound_profile = sound.sound_profile,
                                      .latency = sound.latency,
                                      .gain_offset = chain->gain_offset(),
                                      .type = kind.type};
  if (!kind.is.talkback) instance.options.destinations = destinations_of(*chain->zone);
  if (const ExternalSource* const external = chain->external_source) {
    instance.options.external_rtp_host = {external->host().address, external->host().port};
    return instance;
  }
  instance.options.device_id = chain->source->device.id;
  if (kind.shows_input_enabled())
    instance.options.input_enabled = chain->source->status && chain->source->status->input_enabled == true;
  return instance;
}

Result<PagingSourceCollectionReadProperties> build_collection(const AudioSite& site, const Rows& rows,
                                                              const PagingSourceCollectionData& defaults) {
  PagingSourceCollectionReadProperties collection;
  collection.instances.reserve(rows.size());
  for (const Row& row : rows) {
    auto instance = build_instance(site, row);
    if (!instance) {
      log_unshown(row, instance.error());
      return passed_on(instance);
    }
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
    collection->instances[i].active = zone_source_flag(site, rows[i].zone_id);
  }
  return collection;
}

}  // namespace zoa_edge_api::paging_source
