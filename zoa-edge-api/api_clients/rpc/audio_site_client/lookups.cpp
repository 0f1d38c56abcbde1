#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"

#include "zoa-edge-api/records/paging_kinds.h"

namespace zoa_edge_api {

namespace {

template <class T>
const T* first(const std::vector<T>& records, auto fits) {
  const auto found = std::ranges::find_if(records, fits);
  return found == records.end() ? nullptr : &*found;
}

std::unexpected<CallServiceError> gap_error(const ZoneChain& chain) {
  static constexpr std::string_view texts[] = {
      "",
      "Paginig zone {} is missing.",
      "Paging zone {} is missing a destination config.",
      "Unable to find destination config {}",
      "sourceSelections is empty",
      "Unable to find source selection {}",
      "Unable to find source {}",
  };
  return internal_error("{}", fmt::format(fmt::runtime(texts[std::to_underlying(chain.gap)]), text(chain.gap_id)));
}

template <class T>
Result<ZoneChain> leading_to(T ZoneChain::*record, const ZoneChain& chain) {
  if (chain.*record) return chain;
  return gap_error(chain);
}

}  // namespace

std::optional<PagingSourceType> ZoneChain::type() const {
  if (external_source) return PagingSourceType::ExternalRtp;
  return source ? from_site_source_type(source->full_duplex, source->type) : std::nullopt;
}

std::optional<double> ZoneChain::gain_offset() const {
  return source ? source->gain_offset : external_source->gain_offset;
}

ZoneChain walk_zone(const AudioSite& site, const Uuid& zone) {
  using Gap = ZoneChain::Gap;
  ZoneChain chain{.zone = site.zone(zone)};
  const auto ending = [&](Gap gap, const Uuid& id) {
    chain.gap = gap;
    chain.gap_id = id;
    return chain;
  };
  if (!chain.zone) return ending(Gap::zone, zone);
  if (!chain.zone->destination_config) return ending(Gap::config_reference, zone);
  const Uuid& config = chain.zone->destination_config->id;
  chain.config = site.destination_config(config);
  if (!chain.config) return ending(Gap::config, config);

  if (chain.config->source_selections.empty()) return ending(Gap::selection_list, config);
  const auto selections = selections_of(site, chain.zone->destination_config);
  if (selections.empty()) return ending(Gap::selection, chain.config->source_selections.front().id);
  chain.selection = selections.front();
  const Uuid& source = chain.selection->source.id;
  chain.source = site.source(source);
  chain.external_source = chain.source ? nullptr : site.external_source(source);
  return chain.source || chain.external_source ? chain : ending(Gap::source, source);
}

Result<ZoneChain> find_zone_destination_config(const AudioSite& site, const Uuid& zone) {
  return leading_to(&ZoneChain::config, walk_zone(site, zone));
}

Result<ZoneChain> find_zone_source_selection(const AudioSite& site, const Uuid& zone) {
  return leading_to(&ZoneChain::selection, walk_zone(site, zone));
}

Result<ZoneChain> find_external_source_of_zone(const AudioSite& site, const Uuid& zone) {
  const ZoneChain chain = walk_zone(site, zone);
  if (!chain.selection) return gap_error(chain);
  if (chain.external_source) return chain;
  return internal_error("Unable to find external source {}", text(chain.selection->source.id));
}

Result<ZoneChain> find_paging_zone_selection_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type) {
  const ZoneChain chain = walk_zone(site, zone);
  if (chain.type()) return chain;
  if (chain.source) {
    return internal_error("Device {} have no registered {} source", text(chain.source->device.id),
                          kind_of(type).display_name);
  }
  if (chain.gap == ZoneChain::Gap::zone) return internal_error("Paging zone {} is missing", text(zone));
  if (chain.gap == ZoneChain::Gap::config_reference) {
    return internal_error("Paging zone {} is missing a destination config", text(zone));
  }
  return type == PagingSourceType::ExternalRtp ? find_external_source_of_zone(site, zone) : gap_error(chain);
}

bool zone_source_flag(const AudioSite& site, const Uuid& zone) {
  const ZoneChain chain = walk_zone(site, zone);
  const auto is_active = [](const auto* source) { return source && source->status && source->status->active; };
  return is_active(chain.source) || is_active(chain.external_source);
}

std::vector<const SourceSelection*> selections_of(const AudioSite& site, const std::optional<Reference>& config) {
  std::vector<const SourceSelection*> selections;
  const DestinationConfig* const found = config ? site.destination_config(config->id) : nullptr;
  if (!found) return selections;
  for (const Reference& listed : found->source_selections) {
    if (const SourceSelection* const selection = site.source_selection(listed.id)) selections.push_back(selection);
  }
  return selections;
}

std::vector<const Zone*> paging_source_zones(const AudioSite& site) {
  std::vector<const Zone*> zones;
  for (const Zone& zone : site.zones)
    if (zone.has(ZoneTag::PagingSource)) zones.push_back(&zone);
  return zones;
}

RecordsInUse::RecordsInUse(const AudioSite& site, const std::optional<Uuid>& except_by) {
  const auto add = [&](const std::optional<Reference>& config, bool of_zone) {
    if (config) by_zone_[config->id] |= of_zone;
    for (const SourceSelection* selection : selections_of(site, config)) {
      by_zone_[selection->id] |= of_zone;
      by_zone_[selection->source.id] |= of_zone;
    }
  };
  for (const Zone& zone : site.zones)
    if (zone.id != except_by) add(zone.destination_config, true);
  for (const Sink& sink : site.sinks) add(sink.destination_config, false);
  for (const Site& one : site.sites) add(one.destination_config, false);
}

bool RecordsInUse::by_zone(const Uuid& id) const {
  const auto found = by_zone_.find(id);
  return found != by_zone_.end() && found->second;
}

Result<const ClassSetting*> find_class_setting(const AudioSite& site, const Uuid& id) {
  if (const ClassSetting* found = site.class_setting(id)) return found;
  return internal_error("Unable to find class stting with {}", text(id));
}

Result<const DestinationConfig*> find_destination_config_by_reference(const AudioSite& site,
                                                                      const Uuid& class_setting) {
  const auto lists_it = [&](const DestinationConfig& config) {
    return refers_to(config.class_settings, class_setting);
  };
  if (const auto* found = first(site.destination_configs, lists_it)) return found;
  return internal_error("Unable to find destination config by {}", text(class_setting));
}

Result<const Zone*> find_calibration_zone_by_destination_config(const AudioSite& site, const Uuid& config) {
  const auto fits = [&](const Zone& zone) { return zone.uses_config(config) && zone.has(ZoneTag::Calibration); };
  if (const Zone* found = first(site.zones, fits)) return found;
  return internal_error("Unable to find calibration zone by destination config id {}", text(config));
}

Result<const Zone*> find_calibration_zone_of_physical_zone(const AudioSite& site, const Uuid& class_setting) {
  const auto config = find_destination_config_by_reference(site, class_setting);
  if (!config) return passed_on(config);
  const Zone* physical = zone_using_config(site, (*config)->id);
  if (!physical) return internal_error("Unable to find zone by destination config id {}", text((*config)->id));
  if (const Zone* found = calibration_zone_above(site, physical->id)) return found;
  return internal_error("Unable to find calibration zone by physical zone id {}", text(physical->id));
}

const Zone* zone_using_config(const AudioSite& site, const Uuid& config) {
  return first(site.zones, [&](const Zone& zone) { return zone.uses_config(config); });
}

const Zone* calibration_zone_above(const AudioSite& site, const Uuid& zone) {
  return first(site.zones, [&](const Zone& above) {
    return above.has(ZoneTag::Calibration) && refers_to(above.child_zones, zone);
  });
}

}  // namespace zoa_edge_api
