#include "zoa-edge-api/api_clients/rpc/audio_site_client/batch_patch_paging_source.h"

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

json::Value activation(PagingSourceType type, bool on) {
  if (type != PagingSourceType::LineIn) return nullptr;
  return Object{{"actionActivated", on}};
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

void build_update_zone_ops(Batch& batch, const PagingSourceChange& change) {
  Record zone(batch, "zones", change.zone);
  zone.replace_if_given("niceName", change.nice_name);
  if (const auto& zones = change.destinations.physical_zones) zone.replace("childZones", references(*zones));
  if (const auto& devices = change.destinations.devices) zone.replace("childDevices", references(*devices));
}

// Makes a device's source one that pages, or the device's own again.
void build_source_ops(Batch& batch, const Uuid& id, PagingSourceType type, bool pages, const SoundSettings& sound,
                      std::optional<double> gain_offset) {
  Record source(batch, "sources", id);
  source.replace("class", pages ? json::Value("paging") : json::Value());
  source.replace("soundProfile", sound.sound_profile);
  source.replace("latency", sound.latency);
  source.replace("gainOffset", gain_offset);
  source.replace("fullDuplex", pages && kind_of(type).is.talkback);
  source.replace("activationSettings", activation(type, pages));
}
void build_source_update_ops(Batch& batch, const Uuid& id, PagingSourceType type, const SoundSettings& sound,
                             std::optional<double> gain_offset) {
  build_source_ops(batch, id, type, true, sound, gain_offset);
}
void build_source_reset_ops(Batch& batch, const Uuid& id, PagingSourceType type) {
  build_source_ops(batch, id, type, false, {}, {});
}

void build_add_source_selection_ops(Batch& batch, const Uuid& config, const Uuid& selection, const Uuid& source,
                                    std::optional<std::int16_t> prio) {
  Record(batch, "sourceSelections", selection)
      .add({{"type", "sourceSelection"}, {"source", reference(source)}, {"prio", prio}, {"enabled", true}});
  Record(batch, "destinationConfigs", config).append("sourceSelections", reference(selection));
}

// What makes a new zone play the source.
void build_destination_config_ops(Batch& batch, const NewPagingZone& zone, const Uuid& source) {
  Record(batch, "destinationConfigs", zone.destination_config).add({{"type", "destinationConfig"}, {"enabled", true}});
  Record(batch, "zones", zone.id).replace("destinationConfig", reference(zone.destination_config));
  build_add_source_selection_ops(batch, zone.destination_config, zone.selection, source, zone.prio);
  build_selection_prio_ops(batch, zone.moves);
}

void build_remove_zone_ops(Batch& batch, const Uuid& selection, const Uuid& config, const Uuid& zone) {
  build_remove_op(batch, "sourceSelections", selection);
  build_remove_op(batch, "destinationConfigs", config);
  build_remove_op(batch, "zones", zone);
}

void build_remove_local_selection_op(Batch& batch, const AudioSite& site, const Source& source) {
  if (const SourceSelection* local = site.selection_of_source(source.id)) {
    build_remove_op(batch, "sourceSelections", local->id);
  }
}

Result<> build_device_sink_selection_ops(Batch& batch, const AudioSite& site, PagingSourceType type,
                                         const Source& source) {
  const auto prio = kind_of(type).local_prio;
  if (!prio) return {};
  const Uuid& device = source.device.id;
  if (!site.device(device)) return internal_error("Device {} does not exist in the site", text(device));
  const auto sink = std::ranges::find(site.sinks, device, [](const Sink& s) { return s.device.id; });
  if (sink == site.sinks.end()) return internal_error("Device {} does not have any sinks", text(device));
  if (!sink->destination_config) {
    return internal_error("Device {} has a sink which is missing a destination config", text(device));
  }
  build_add_source_selection_ops(batch, sink->destination_config->id, audio_common::random_uuid(), source.id, prio);
  return {};
}

// Gives one source back to its device and takes that of another, which is the result.
Result<const Source*> build_move_ops(Batch& batch, const AudioSite& site, PagingSourceType type, const Source& from,
                                     const Uuid& device, const SoundSettings& sound,
                                     std::optional<double> gain_offset) {
  const Source* const to = find_device_source(site, device, type);
  if (!to) {
    log::error(target, "Invalid source type. Unable to find source id.");
    return internal_error("Invalid source type");
  }
  if (const auto given = build_device_sink_selection_ops(batch, site, type, from); !given) return passed_on(given);
  build_source_reset_ops(batch, from.id, type);
  build_remove_local_selection_op(batch, site, *to);
  build_source_update_ops(batch, to->id, type, sound, gain_offset);
  return to;
}

void build_update_source_selection_ops(Batch& batch, const Uuid& id, const Source* new_source,
                                       std::optional<std::int16_t> prio) {
  Record selection(batch, "sourceSelections", id);
  if (new_source) selection.replace("source", reference(new_source->id));
  selection.replace_if_given("prio", prio);
}

void build_sound_ops(Record source, const SoundSettings& sound, std::optional<double> gain_offset) {
  source.replace_if_given("soundProfile", sound.sound_profile);
  source.replace_if_given("latency", sound.latency);
  source.replace_if_given("gainOffset", gain_offset);
}

Result<Batch> update_device_source(const AudioSite& site, const PagingSourceChange& change) {
  const auto current = find_current_source(site, *change.device, change.type);
  if (!current) return passed_on(current);
  const double gain_offset = change.gain_offset.value_or((*current)->gain_offset.value_or(0.0));
  Batch batch;
  Result<const Source*> new_source = nullptr;
  if (change.new_device) {
    new_source = build_move_ops(batch, site, change.type, **current, *change.new_device, change.sound, gain_offset);
    if (!new_source) return passed_on(new_source);
  } else {
    build_source_profile_ops(batch, (*current)->id, change.sound, gain_offset);
  }
  const SourceSelection* const selection = site.selection_of_source((*current)->id);
  if (!selection) return internal_error("Failed to find source selection");
  build_update_zone_ops(batch, change);
  build_update_source_selection_ops(batch, selection->id, *new_source, change.prio);
  return batch;
}

Result<Batch> update_external_source(const AudioSite& site, const PagingSourceChange& change) {
  const auto chain = find_external_source_of_zone(site, change.zone);
  if (!chain) return passed_on(chain);
  const ExternalSource& source = *chain->external_source;
  Batch batch;
  build_update_zone_ops(batch, change);
  build_external_source_update_ops(batch, source.id, change.sound,
                                   change.gain_offset.value_or(source.gain_offset.value_or(0.0)), change.host);
  build_update_source_selection_ops(batch, chain->selection->id, nullptr, change.prio);
  return batch;
}

void restore_sound(Record source, const ZoneChain& chain, const SoundSettings& sound,
                   std::optional<double> gain_offset) {
  const SoundSettings present = sound_settings_of(chain);
  source.restore("soundProfile", present.sound_profile, sound.sound_profile);
  source.restore("latency", present.latency, sound.latency);
  source.restore("gainOffset", chain.source ? chain.source->gain_offset : chain.external_source->gain_offset,
                 gain_offset);
}

}  // namespace

Batch create_external_paging_source(const NewPagingZone& zone, const ExternalSourceRollbackData& source) {
  Batch batch;
  build_add_zone_op(batch, zone);
  Record(batch, "externalSources", source.id)
      .add({{"type", "externalRtp"},
            {"address", json::value(source.address)},
            {"port", source.port},
            {"niceName", source.nice_name},
            {"latency", json::value(source.latency)},
            {"soundProfile", json::value(source.sound_profile)},
            {"gainOffset", source.gain_offset}});
  build_destination_config_ops(batch, zone, source.id);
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
  build_source_update_ops(batch, source->id, type, sound, gain_offset);
  build_remove_local_selection_op(batch, site, *source);
  build_destination_config_ops(batch, zone, source->id);
  return batch;
}

Result<Batch> update_paging_source(const AudioSite& site, const PagingSourceChange& change) {
  auto batch = change.device ? update_device_source(site, change) : update_external_source(site, change);
  if (batch) build_selection_prio_ops(*batch, change.moves);
  return batch;
}

Result<Batch> revert_paging_source(const AudioSite& site, const undo::RevertUpdatePagingSource& former,
                                   const SoundSettings& sound, std::optional<std::int16_t> prio) {
  Batch batch;
  if (!site.zone(former.zone_id)) return batch;
  const PagingSourceType type = former.current_source_type;
  const auto chain = find_paging_zone_selection_chain(site, former.zone_id, type);
  if (!chain) return passed_on(chain);

  if (const ExternalSource* const external = chain->external_source) {
    Record source(batch, "externalSources", external->id);
    restore_sound(source, *chain, sound, former.gain_offset);
    if (const auto& host = former.external_rtp_host) {
      source.restore("address", external->host().address, host->multicast_address);
      source.restore("port", external->host().port, host->port);
    }
  } else if (former.new_device && former.current_device_id && chain->source->device.id == former.target_device_id) {
    const auto back =
        build_move_ops(batch, site, type, *chain->source, *former.current_device_id, sound, former.gain_offset);
    if (!back) return passed_on(back);
    build_update_source_selection_ops(batch, chain->selection->id, *back, std::nullopt);
  } else {
    restore_sound(Record(batch, "sources", chain->source->id), *chain, sound, former.gain_offset);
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

Result<Batch> remove_audio_site_paging_source(const AudioSite& site, const Uuid& zone,
                                              const std::optional<Uuid>& device, PagingSourceType type) {
  Batch batch;
  if (kind_of(type).is.external) {
    const auto chain = find_external_source_of_zone(site, zone);
    if (!chain) return passed_on(chain);
    build_remove_op(batch, "externalSources", chain->external_source->id);
    build_remove_zone_ops(batch, chain->selection->id, chain->config->id, zone);
    return batch;
  }

  const Source* const source = device ? find_device_source(site, *device, type) : nullptr;
  if (!source) return internal_error("Unable to find source");
  const SourceSelection* const selection = site.selection_of_source(source->id);
  if (!selection) return internal_error("Unable to find source selection");
  const Zone* const found = site.zone(zone);
  if (!found || !found->destination_config) return internal_error("Unable to find destination config");
  build_source_reset_ops(batch, source->id, type);
  build_remove_zone_ops(batch, selection->id, found->destination_config->id, zone);
  if (const auto given = build_device_sink_selection_ops(batch, site, type, *source); !given) return passed_on(given);
  return batch;
}

std::optional<ZoneChain> find_stranded_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type) {
  auto chain = walk_zone(site, zone, WalkTo::selection);
  if (!chain || kind_of(type).is.external) return std::nullopt;
  chain->source = site.source(chain->selection->source.id);
  if (chain->source && site.device(chain->source->device.id)) return std::nullopt;
  return *chain;
}

Batch remove_stranded_paging_source(const ZoneChain& chain, PagingSourceType type) {
  Batch batch;
  if (chain.source) build_source_reset_ops(batch, chain.source->id, type);
  build_remove_zone_ops(batch, chain.selection->id, chain.config->id, chain.zone->id);
  return batch;
}

Result<ZoneChain> find_paging_zone_selection_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type) {
  const auto chain = walk_zone(site, zone, source_of(type));
  if (chain) return *chain;
  if (chain.error().at == BrokenChain::At::zone) return internal_error("Paging zone {} is missing", text(zone));
  if (chain.error().at == BrokenChain::At::config_reference) {
    return internal_error("Paging zone {} is missing a destination config", text(zone));
  }
  return std::unexpected(lookup_error(chain.error()));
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

Result<const Source*> find_current_source(const AudioSite& site, const Uuid& device, PagingSourceType type) {
  if (const Source* const source = find_device_source(site, device, type)) return source;
  log::error(target, "Invalid source type. Unable to find current source id.");
  return internal_error("Invalid source type");
}

void build_source_profile_ops(Batch& batch, const Uuid& source, const SoundSettings& sound,
                              std::optional<double> gain_offset) {
  build_sound_ops(Record(batch, "sources", source), sound, gain_offset);
}

void build_external_source_update_ops(Batch& batch, const Uuid& source, const SoundSettings& sound,
                                      std::optional<double> gain_offset, const UpdateExternalRtpHost& host) {
  Record external(batch, "externalSources", source);
  build_sound_ops(external, sound, gain_offset);
  external.replace_if_given("address", host.multicast_address);
  external.replace_if_given("port", host.port);
}

void build_selection_prio_ops(Batch& batch, std::span<const SourceSelectionIdAndPrio> moves) {
  for (const auto& [id, prio] : moves) build_update_source_selection_ops(batch, id, nullptr, prio);
}

void build_remove_op(Batch& batch, std::string_view collection, const Uuid& id) {
  Record(batch, collection, id).remove();
}

}  // namespace zoa_edge_api
