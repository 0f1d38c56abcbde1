// Ways through the site from one record to another. Free of state; a pointer in a result is never null and leads into
// the site that was given. Every failure is an InternalError.
#pragma once

#include <expected>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"

namespace zoa_edge_api {

// What a paging zone plays: its destination config, that one's first selection, and what is selected.
struct ZoneChain {
  const Zone* zone = nullptr;
  const DestinationConfig* config = nullptr;
  const SourceSelection* selection = nullptr;
  const Source* source = nullptr;                   // only after a walk to it
  const ExternalSource* external_source = nullptr;  // likewise
};
enum class WalkTo : std::uint8_t { config, selection, source, external_source };

// Where a walk ended early. Callers have texts of their own for it; most take lookup_error's.
struct BrokenChain {
  enum class At : std::uint8_t { zone, config_reference, config, selection_list, selection, source, external_source };
  At at;
  Uuid id;  // of the record that is missing, or that lacks the reference or list
};
std::expected<ZoneChain, BrokenChain> walk_zone(const AudioSite& site, const Uuid& zone, WalkTo end);
CallServiceError lookup_error(const BrokenChain& broken);

// Where the walk ends for a paging source of that kind.
constexpr WalkTo source_of(PagingSourceType type) {
  return type == PagingSourceType::ExternalRtp ? WalkTo::external_source : WalkTo::source;
}

// The walk with lookup_error's texts.
Result<ZoneChain> find_zone_destination_config(const AudioSite& site, const Uuid& zone);
Result<ZoneChain> find_zone_source_selection(const AudioSite& site, const Uuid& zone);
Result<ZoneChain> find_external_source_of_zone(const AudioSite& site, const Uuid& zone);
// Whether the zone's source is active; false also where the walk breaks.
bool zone_source_flag(const AudioSite& site, const Uuid& zone, PagingSourceType type);

std::vector<const Zone*> paging_source_zones(const AudioSite& site);
Result<const Zone*> find_paging_zone(const AudioSite& site, const Uuid& zone);
Result<const Zone*> zones_of_source_selection(const AudioSite& site, const Uuid& selection);

Result<const ClassSetting*> find_class_setting(const AudioSite& site, const Uuid& id);
Result<const DestinationConfig*> find_destination_config_by_reference(const AudioSite& site, const Uuid& class_setting);
Result<const Zone*> find_calibration_zone_by_destination_config(const AudioSite& site, const Uuid& config);
Result<const Zone*> find_calibration_zone_of_physical_zone(const AudioSite& site, const Uuid& class_setting);

// The first of the site's zones that uses the config, and the first calibration zone above a zone; null without one.
const Zone* zone_using_config(const AudioSite& site, const Uuid& config);
const Zone* calibration_zone_above(const AudioSite& site, const Uuid& zone);

}  // namespace zoa_edge_api
