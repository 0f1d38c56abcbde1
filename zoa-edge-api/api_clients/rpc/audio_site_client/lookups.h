// Ways through the site from one record to another. Free of state; a pointer in a result is never null and leads into
// the site that was given. Every failure is an InternalError.
#pragma once

#include <unordered_map>
#include <vector>

#include "zoa-edge-api/api_clients/rpc/audio_site_client/audio_site.h"

namespace zoa_edge_api {

// What a paging zone plays, by way of its destination config and that one's selection: the only road from a zone to its
// source. Others may have removed any of these records, so it leads as far as they are there.
struct ZoneChain {
  enum class Gap : std::uint8_t { none, zone, config_reference, config, selection_list, selection, source };

  const Zone* zone = nullptr;
  const DestinationConfig* config = nullptr;
  const SourceSelection* selection = nullptr;
  const Source* source = nullptr;
  const ExternalSource* external_source = nullptr;  // in a source's place
  Gap gap = Gap::none;                              // where it ends too early
  Uuid gap_id;                                      // of the missing record, or of the one without reference or list

  std::optional<PagingSourceType> type() const;  // none with a gap, and for a device's source that doesn't page
  std::optional<double> gain_offset() const;     // of either source
};
ZoneChain walk_zone(const AudioSite& site, const Uuid& zone);

// The walk, where it must lead to that record.
Result<ZoneChain> find_zone_destination_config(const AudioSite& site, const Uuid& zone);
Result<ZoneChain> find_zone_source_selection(const AudioSite& site, const Uuid& zone);
Result<ZoneChain> find_external_source_of_zone(const AudioSite& site, const Uuid& zone);
// To a source of any known type; that of the stored paging source is for the error's text.
Result<ZoneChain> find_paging_zone_selection_chain(const AudioSite& site, const Uuid& zone, PagingSourceType type);
// Whether the zone's source is active; false also where there is none.
bool zone_source_flag(const AudioSite& site, const Uuid& zone);

// Those that the config lists and the site has, in the list's order: the first is the one that counts.
std::vector<const SourceSelection*> selections_of(const AudioSite& site, const std::optional<Reference>& config);
std::vector<const Zone*> paging_source_zones(const AudioSite& site);

// The configs, selections and sources that some zone, sink or site needs, leaving one zone out. A config that nobody
// uses needs nothing.
class RecordsInUse {
 public:
  explicit RecordsInUse(const AudioSite& site, const std::optional<Uuid>& except_by = std::nullopt);

  bool contains(const Uuid& id) const { return by_zone_.contains(id); }
  bool by_zone(const Uuid& id) const;

 private:
  std::unordered_map<Uuid, bool> by_zone_;  // false: only by sinks or sites
};

Result<const ClassSetting*> find_class_setting(const AudioSite& site, const Uuid& id);
Result<const DestinationConfig*> find_destination_config_by_reference(const AudioSite& site, const Uuid& class_setting);
Result<const Zone*> find_calibration_zone_by_destination_config(const AudioSite& site, const Uuid& config);
Result<const Zone*> find_calibration_zone_of_physical_zone(const AudioSite& site, const Uuid& class_setting);

// The first of the site's zones that uses the config, and the first calibration zone above a zone; null without one.
const Zone* zone_using_config(const AudioSite& site, const Uuid& config);
const Zone* calibration_zone_above(const AudioSite& site, const Uuid& zone);

}  // namespace zoa_edge_api
