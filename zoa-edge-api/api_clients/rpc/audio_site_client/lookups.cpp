#include "zoa-edge-api/api_clients/rpc/audio_site_client/lookups.h"

namespace zoa_edge_api {

namespace {

template <class T>
const T* first(const std::vector<T>& records, auto fits) {
  const auto found = std::ranges::find_if(records, fits);
  return found == records.end() ? nullptr : &*found;
}

Result<ZoneChain> worded(std::expected<ZoneChain, BrokenChain> chain) {
  if (!chain) return std::unexpected(lookup_error(chain.error()));
  return *chain;
}

}  // namespace

std::expected<ZoneChain, BrokenChain> walk_zone(const AudioSite& site, const Uuid& zone, WalkTo end) {
  using At = BrokenChain::At;
  const auto broken = [](At at, const Uuid& id) { return std::unexpected(BrokenChain{at, id}); };

  ZoneChain chain{.zone = site.zone(zone)};
  if (!chain.zone) return broken(At::zone, zone);
  if (!chain.zone->destination_config) return broken(At::config_reference, zone);
  const Uuid& config = chain.zone->destination_config->id;
  chain.config = site.destination_config(config);
  if (!chain.config) return broken(At::config, config);
  if (end == WalkTo::config) return chain;

  if (chain.config->source_selections.empty()) return broken(At::selection_list, config);
  const Uuid& selection = chain.config->source_selections.front().id;
  chain.selection = site.source_selection(selection);
  if (!chain.selection) return broken(At::selection, selection);

  const Uuid& source = chain.selection->source.id;
  if (end == WalkTo::source) {
    chain.source = site.source(source);
    if (!chain.source) return broken(At::source, source);
  } else if (end == WalkTo::external_source) {
    chain.external_source = site.external_source(source);
    if (!chain.external_source) return broken(At::external_source, source);
  }
  return chain;
}

CallServiceError lookup_error(const BrokenChain& broken) {
  static constexpr std::string_view texts[] = {
      "Paginig zone {} is missing.",          "Paging zone {} is missing a destination config.",
      "Unable to find destination config {}", "sourceSelections is empty",
      "Unable to find source selection {}",   "Unable to find source {}",
      "Unable to find external source {}",
  };
  return {ErrorKind::InternalError, fmt::format(fmt::runtime(texts[std::to_underlying(broken.at)]), text(broken.id))};
}

Result<ZoneChain> find_zone_destination_config(const AudioSite& site, const Uuid& zone) {
  return worded(walk_zone(site, zone, WalkTo::config));
}
Result<ZoneChain> find_zone_source_selection(const AudioSite& site, const Uuid& zone) {
  return worded(walk_zone(site, zone, WalkTo::selection));
}
Result<ZoneChain> find_external_source_of_zone(const AudioSite& site, const Uuid& zone) {
  return worded(walk_zone(site, zone, WalkTo::external_source));
}

bool zone_source_flag(const AudioSite& site, const Uuid& zone, PagingSourceType type) {
  const auto chain = walk_zone(site, zone, source_of(type));
  if (!chain) return false;
  const auto& status = chain->source ? chain->source->status : chain->external_source->status;
  return status && status->active;
}

std::vector<const Zone*> paging_source_zones(const AudioSite& site) {
  std::vector<const Zone*> zones;
  for (const Zone& zone : site.zones)
    if (zone.has(ZoneTag::PagingSource)) zones.push_back(&zone);
  return zones;
}

Result<const Zone*> find_paging_zone(const AudioSite& site, const Uuid& zone) {
  if (const Zone* found = site.zone(zone)) return found;
  return std::unexpected(lookup_error({BrokenChain::At::zone, zone}));
}

Result<const Zone*> zones_of_source_selection(const AudioSite& site, const Uuid& selection) {
  for (const Zone* zone : paging_source_zones(site)) {
    const auto* config = zone->destination_config ? site.destination_config(zone->destination_config->id) : nullptr;
    if (config && refers_to(config->source_selections, selection)) return zone;
  }
  return internal_error("Could not find zone for sourceSelection id {}", text(selection));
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
