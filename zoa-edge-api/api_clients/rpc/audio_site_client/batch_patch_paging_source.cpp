#include "zoa-edge-api/api_clients/rpc/audio_site_client/batch_patch_paging_source.h"

#include <unordered_set>

#include "audio_common/logging.h"
#include "zoa-edge-api/records/paging_kinds.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;
using json::Object;

constexpr std::string_view target = "zoa_dezu_api::api_clients::rpc::audio_site_client::batch_patch_paging_source";

// Appends operations on one record of the site.
class Record {
 public:
  Record(Batch& batch, std::string_view collection, const Uuid& id)
      : batch_(batch), path_(fmt::format("/{}/{}", collection, text(id))) {}

  void add(Object members) { batch_.push_back({PatchOperation::Add, path_, std::move(members)}); }
  void remove() { batch_.push_back({PatchOperation::Remove, path_}); }
  void append(std::string_view list, json::Value element) {
    batch_.push_back({PatchOperation::Add, fmt::format("{}/{}/-", path_, list), std::move(element)});
  }
  template <class T>
  void replace(std::string_view member, const T& value) {
    batch_.push_back({PatchOperation::Replace, fmt::format("{}/{}", path_, member), json::value(value)});
  }
  template <class T>
  void replace_if_given(std::string_view member, const std::optional<T>& value) {
    if (value) replace(member, *value);
  }
  template <class T>
  void restore(std::string_view member, const T& present, const T& former) {
    if (present != former) replace(member, former);
  }

 private:
  Batch& batch_;
  std::string path_;
};

json::Value reference(const Uuid& id) { return json::value(Reference{.id = id}); }

json::Value references(std::span<const Uuid> ids) {
  json::Array list;
  for (const Uuid& id : ids) list.push_back(reference(id));
  return list;
}

void build_remove_op(Batch& batch, std::string_view collection, const Uuid& id) {
  Record(batch, collection, id).remove();
}

void build_add_zone_op(Batch& batch, const NewPagingZone& zone) {
  Record(batch, "zones", zone.id)
      .add({{"type", "zone"},
            {"niceName", zone.nice_name},
            {"owner", zone.owner},
            {"tags", json::Array{"pagingSource", "internalCreated"}},
            {"childSinks", json::Array()},
            {"childZones", references(zone.destinations.physical_zones)},
            {"childDevices", references(zone.destinations.devices)}});
}

void build_update_zone_ops(Batch& batch, const Uuid& id, const PagingSourceChange& change) {
  Record zone(batch, "zones", id);
  zone.replace_if_given("niceName", change.nice_name);
  if (const auto& zones = change.destinations.physical_zones) zone.replace("childZones", references(*zones));
  if (const auto& devices = change.destinations.devices) zone.replace("childDevices", references(*devices));
}

// Makes a device's source one that pages, or the device's own again.
void build_source_ops(Batch& batch, const Source& played, bool pages, bool talkback, const SoundSettings& sound,
                      std::optional<double> gain_offset) {
  Record source(batch, "sources", played.id);
  source.replace("class", pages ? json::Value("paging") : json::Value());
  source.replace("soundProfile", sound.sound_profile);
  source.replace("latency", sound.latency);
  source.replace("gainOffset", gain_offset);
  source.replace("fullDuplex", talkback);
  const bool is_line_in = played.type == kind_of(PagingSourceType::LineIn).site_source_type;
  source.replace("activationSettings", is_line_in ? json::Value(Object{{"actionActivated", pages}}) : json::Value());
}

// What another zone plays goes on. One that is only put back then stays as it is.
void build_take_ops(Batch& batch, const AudioSite& site, const Source& source, PagingSourceType type, bool is_put_back,
                    const SoundSettings& sound, std::optional<double> gain_offset) {
  const RecordsInUse in_use(site);
  if (is_put_back && in_use.by_zone(source.id)) return;
  build_source_ops(batch, source, true, kind_of(type).is.talkback, sound, gain_offset);
  for (const SourceSelection& selection : site.source_selections) {
    if (selection.source.id == source.id && !in_use.by_zone(selection.id))
      build_remove_op(batch, "sourceSelections", selection.id);
  }
}

// Of selection and list entry what isn't there.
void build_add_source_selection_ops(Batch& batch, const AudioSite& site, const Uuid& config, const Uuid& selection,
                                    const Uuid& source, std::optional<std::int16_t> prio) {
  if (!site.source_selection(selection)) {
    Record(batch, "sourceSelections", selection)
        .add({{"type", "sourceSelection"}, {"source", reference(source)}, {"prio", prio}, {"enabled", true}});
  }
  const DestinationConfig* const present = site.destination_config(config);
  if (present && refers_to(present->source_selections, selection)) return;
  Record(batch, "destinationConfigs", config).append("sourceSelections", reference(selection));
}

// What makes a new zone play the source.
void build_destination_config_ops(Batch& batch, const AudioSite& site, const NewPagingZone& zone, const Uuid& source) {
  const Uuid& config = zone.destination_config;
  if (!site.destination_config(config)) {
    Record(batch, "destinationConfigs", config).add({{"type", "destinationConfig"}, {"enabled", true}});
  }
  Record(batch, "zones", zone.id).replace("destinationConfig", reference(config));
  build_add_source_selection_ops(batch, site, config, zone.selection, source, zone.prio);
  build_selection_prio_ops(batch, zone.moves);
}

// The device's own loudspeaker plays its source again. Not every device has one, nor one for every source.
void build_device_sink_selection_ops(Batch& batch, const AudioSite& site, const Source& source) {
  const auto kind = std::ranges::find(paging_kinds, source.type, &PagingKind::site_source_type);
  const auto sink = std::ranges::find(site.sinks, source.device.id, [](const Sink& s) { return s.device.id; });
  if (kind == paging_kinds.end() || !kind->local_prio || sink == site.sinks.end()) return;
  const auto plays_it = [&](const SourceSelection* selection) { return selection->source.id == source.id; };
  const auto& config = sink->destination_config;
  if (!config || !site.destination_config(config->id)) return;
  if (std::ranges::any_of(selections_of(site, config), plays_it)) return;
  build_add_source_selection_ops(batch, site, config->id, audio_common::random_uuid(), source.id, kind->local_prio);
}

// Whether some zone plays the chain's source by another selection than the chain's.
bool plays_on(const AudioSite& site, const ZoneChain& chain) {
  const RecordsInUse in_use(site);
  return std::ranges::any_of(site.source_selections, [&](const SourceSelection& other) {
    return &other != chain.selection && other.source.id == chain.source->id && in_use.by_zone(other.id);
  });
}

// Takes the source of another device, which is the result, and gives back the zone's. Zones that share the selection
// move along.
Result<const Source*> build_move_ops(Batch& batch, const AudioSite& site, const ZoneChain& chain, const Uuid& device,
                                     bool is_put_back, const SoundSettings& sound, std::optional<double> gain_offset) {
  const Source* const to = find_device_source(site, device, *chain.type());
  if (!to) {
    log::error(target, "Invalid source type. Unable to find source id.");
    return internal_error("Invalid source type");
  }
  if (!plays_on(site, chain)) {
    build_device_sink_selection_ops(batch, site, *chain.source);
    build_source_ops(batch, *chain.source, false, false, {}, {});
  }
  build_take_ops(batch, site, *to, *chain.type(), is_put_back, sound, gain_offset);
  return to;
}

void build_update_source_selection_ops(Batch& batch, const Uuid& id, const Source* new_source,
                                       std::optional<std::int16_t> prio) {
  Record selection(batch, "sourceSelections", id);
  if (new_source) selection.replace("source", reference(new_source->id));
  selection.replace_if_given("prio", prio);
}

Record played_record(Batch& batch, const ZoneChain& chain) {
  if (chain.source) return Record(batch, "sources", chain.source->id);
  return Record(batch, "externalSources", chain.external_source->id);
}

}  // namespace

Batch create_external_paging_source(const AudioSite& site, const NewPagingZone& zone,
                                    const ExternalSourceRollbackData& source) {
  Batch batch;
  build_add_zone_op(batch, zone);
  if (!site.external_source(source.id)) {
    Record(batch, "externalSources", source.id)
        .add({{"type", "externalRtp"},
              {"address", json::value(source.address)},
              {"port", source.port},
              {"niceName", source.nice_name},
              {"latency", json::value(source.latency)},
              {"soundProfile", json::value(source.sound_profile)},
              {"gainOffset", source.gain_offset}});
  }
  build_destination_config_ops(batch, site, zone, source.id);
  return batch;
}

Result<Batch> create_audio_site_paging_source(const AudioSite& site, const NewPagingZone& zone, const Uuid& device,
                                              PagingSourceType type, const SoundSettings& sound, double gain_offset) {
  const Source* const source = find_device_source(site, device, type);
  if (!source) {
    auto missing = internal_error("Could not find a matching source on device: '{}' for source type '{}'", text(device),
                                  kind_of(type).site_source_type);
    log::error(target, "{}", missing.error().message);
    return missing;
  }
  Batch batch;
  build_add_zone_op(batch, zone);
  if (!site.source_selection(zone.selection)) {
    build_take_ops(batch, site, *source, type, zone.is_put_back, sound, gain_offset);
  }
  build_destination_config_ops(batch, site, zone, source->id);
  return batch;
}

Result<Batch> update_paging_source(const AudioSite& site, const ZoneChain& chain, const PagingSourceChange& change) {
  const double gain_offset = change.gain_offset.value_or(chain.gain_offset().value_or(0.0));
  Batch batch;
  Result<const Source*> new_source = nullptr;
  if (change.new_device) {
    new_source = build_move_ops(batch, site, chain, *change.new_device, false, change.sound, gain_offset);
    if (!new_source) return passed_on(new_source);
  } else {
    build_sound_ops(batch, chain, change.sound, gain_offset);
  }
  if (chain.external_source) {
    Record external = played_record(batch, chain);
    external.replace_if_given("niceName", change.nice_name);
    external.replace_if_given("address", change.host.multicast_address);
    external.replace_if_given("port", change.host.port);
  }
  build_update_zone_ops(batch, chain.zone->id, change);
  build_update_source_selection_ops(batch, chain.selection->id, *new_source, change.prio);
  build_selection_prio_ops(batch, change.moves);
  return batch;
}

Result<Batch> revert_paging_source(const AudioSite& site, const undo::RevertUpdatePagingSource& former,
                                   const SoundSettings& sound, std::optional<std::int16_t> prio) {
  Batch batch;
  if (!site.zone(former.zone_id)) return batch;
  const auto chain = find_paging_zone_selection_chain(site, former.zone_id, former.current_source_type);
  if (!chain) return passed_on(chain);

  if (former.new_device && former.current_device_id && chain->source &&
      chain->source->device.id == former.target_device_id) {
    const auto back = build_move_ops(batch, site, *chain, *former.current_device_id, true, sound, former.gain_offset);
    if (!back) return passed_on(back);
    build_update_source_selection_ops(batch, chain->selection->id, *back, std::nullopt);
  } else {
    Record source = played_record(batch, *chain);
    const SoundSettings present = sound_settings_of(*chain);
    source.restore("soundProfile", present.sound_profile, sound.sound_profile);
    source.restore("latency", present.latency, sound.latency);
    source.restore("gainOffset", chain->gain_offset(), former.gain_offset);
  }
  if (const ExternalSource* const external = chain->external_source) {
    Record source = played_record(batch, *chain);
    // It was renamed with its zone, or not at all.
    if (chain->zone->nice_name != former.nice_name) source.restore("niceName", external->nice_name, former.nice_name);
    if (const auto& host = former.external_rtp_host) {
      source.restore("address", external->host().address, host->multicast_address);
      source.restore("port", external->host().port, host->port);
    }
  }

  Record zone(batch, "zones", former.zone_id);
  zone.restore("niceName", chain->zone->nice_name, former.nice_name);
  const auto restore_list = [&](std::string_view member, std::span<const Reference> present, const auto& ids) {
    if (ids) zone.restore(member, references(collect_record_ids(present)), references(*ids));
  };
  restore_list("childZones", chain->zone->child_zones, former.physical_zones);
  restore_list("childDevices", chain->zone->child_devices, former.devices);
  Record(batch, "sourceSelections", chain->selection->id).restore("prio", chain->selection->prio, prio);
  return batch;
}

Batch remove_audio_site_paging_source(const AudioSite& site, const Uuid& zone, const std::optional<Uuid>& device,
                                      PagingSourceType type) {
  const ZoneChain chain = walk_zone(site, zone);
  const RecordsInUse others(site, zone);
  const bool is_lost = !chain.type() && device;
  const Source* const lost = is_lost ? find_device_source(site, *device, type) : nullptr;
  std::unordered_set<Uuid> sources;
  if (lost && lost->content_class == "paging") sources.insert(lost->id);

  Batch batch, records, given_back;
  for (const SourceSelection& selection : site.source_selections) {
    const bool is_listed = chain.config && refers_to(chain.config->source_selections, selection.id);
    if (others.contains(selection.id) || !(is_listed || sources.contains(selection.source.id))) continue;
    build_remove_op(records, "sourceSelections", selection.id);
    sources.insert(selection.source.id);
  }
  for (const Uuid& id : sources) {
    const Source* const source = site.source(id);
    if (source && !others.by_zone(id)) {
      build_source_ops(batch, *source, false, false, {}, {});
      build_device_sink_selection_ops(given_back, site, *source);
    }
    if (site.external_source(id) && !others.contains(id)) build_remove_op(batch, "externalSources", id);
  }
  if (chain.config && !others.contains(chain.config->id))
    build_remove_op(records, "destinationConfigs", chain.config->id);
  build_remove_op(records, "zones", zone);
  std::ranges::move(records, std::back_inserter(batch));
  std::ranges::move(given_back, std::back_inserter(batch));
  return batch;
}

SoundSettings sound_settings_of(const ZoneChain& chain) {
  if (chain.source) return {chain.source->sound_profile, chain.source->latency};
  // An external source may say "default", which to the site is no profile and the normal latency.
  SoundSettings sound;
  if (const auto profile = chain.external_source->sound_profile) {
    sound.sound_profile = profile == SoundProfileSetting::Default ? SoundProfile::None : SoundProfile(*profile);
  }
  if (const auto latency = chain.external_source->latency) {
    sound.latency = latency == LatencySetting::Default ? Latency::Normal : Latency(*latency);
  }
  return sound;
}

const Source* find_device_source(const AudioSite& site, const Uuid& device, PagingSourceType type) {
  const auto sources = site.sources_of_device(device);
  const auto found = std::ranges::find(sources, kind_of(type).site_source_type, &Source::type);
  return found == sources.end() ? nullptr : *found;
}

void build_sound_ops(Batch& batch, const ZoneChain& chain, const SoundSettings& sound,
                     std::optional<double> gain_offset) {
  Record source = played_record(batch, chain);
  source.replace_if_given("soundProfile", sound.sound_profile);
  source.replace_if_given("latency", sound.latency);
  source.replace_if_given("gainOffset", gain_offset);
}

void build_selection_prio_ops(Batch& batch, std::span<const SourceSelectionIdAndPrio> moves) {
  for (const auto& [id, prio] : moves) build_update_source_selection_ops(batch, id, nullptr, prio);
}

}  // namespace zoa_edge_api
