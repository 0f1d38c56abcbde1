#include "zoa-edge-api/resource_impls/paging_source/availability.h"

#include <algorithm>
#include <unordered_set>

#include "zoa-edge-api/records/paging_kinds.h"

namespace zoa_edge_api::paging_source {

Availabilities::Availabilities(const AudioSite& site, const Rows& rows) : site_(site) {
  for (const Row& row : rows) {
    if (row.device_id && !kind_of(row.source_type).is.external) rows_by_device_[*row.device_id].push_back(&row);
  }
}

Availabilities::Obstacle Availabilities::obstacle(PagingSourceType type, const Uuid& device) const {
  for (const Row* row : rows_of(device)) {
    if (!is_compatible_with(type, row->source_type)) return Obstacle::other_paging_source;
  }
  if (!kind_of(type).is.input) return Obstacle::none;
  const Source* const line_in = find_device_source(site_, device, PagingSourceType::LineIn);
  if (!line_in) return type == PagingSourceType::LineIn ? Obstacle::no_line_in : Obstacle::none;
  if (!site_.selection_of_source(line_in->id)) return Obstacle::none;
  if (!in_use_) in_use_.emplace(site_);
  return in_use_->contains(line_in->id) ? Obstacle::line_in_in_use : Obstacle::none;
}

Result<> Availabilities::check_device_availability(PagingSourceType type, const Uuid& device) const {
  const std::string_view kind = kind_of(type).display_name;
  switch (obstacle(type, device)) {
    case Obstacle::other_paging_source:
      return failure(ErrorKind::Conflict,
                     "Paging source of type {} is not compatible with other configured paging sources for device: {}",
                     kind, text(device));
    case Obstacle::line_in_in_use:
      return failure(ErrorKind::Conflict,
                     "Device {} is using a line-in source, which conflicts with the queried source type '{}'",
                     text(device), kind);
    case Obstacle::no_line_in:
      return failure(ErrorKind::Conflict, "Device {} does not support line-in", text(device));
    case Obstacle::none:
      break;
  }
  return {};
}

PagingSourceAvailability Availabilities::build_availability(const Device& device) const {
  using enum PagingSourceType;
  const auto free = [&](PagingSourceType type) { return obstacle(type, device.id) == Obstacle::none; };
  const bool suits = !is_leader(device.id) && device.status.compatibility_status != "lts";
  PagingSourceAvailability entry{
      .id = device.id,
      .intermediary_device_suitability = suits ? Suitability::Recommended : Suitability::NotRecommended,
      .paging_source_availability = {free(LineIn), free(QuirnMediaClip), free(QuirnPaging), free(QuirnTalkback),
                                     free(SipTalkback), free(SipPaging), free(ExternalRtp)}};
  for (const Row* row : rows_of(device.id)) entry.paging_source_ids.push_back(row->id);
  return entry;
}

std::optional<PagingSourceAvailability> Availabilities::build_availability(const Uuid& device) const {
  const Device* const found = site_.device(device);
  return found ? std::optional(build_availability(*found)) : std::nullopt;
}

std::vector<PagingSourceAvailability> Availabilities::of_all_devices() const {
  std::vector<PagingSourceAvailability> entries;
  for (const Device& device : site_.devices) entries.push_back(build_availability(device));
  return entries;
}

// The lower the better.
int Availabilities::rank(const Device& device, PagingSourceType type) const {
  const auto other_family = kind_of(type).is.sip ? PagingSourceType::QuirnPaging : PagingSourceType::SipPaging;
  const int burdens = carries(device.id, kind_of(PagingSourceType::LineIn).site_source_type) +
                      carries(device.id, kind_of(other_family).site_source_type);
  if (burdens == 2) return is_leader(device.id) ? 7 : 6;
  if (is_leader(device.id)) return 4 + burdens;
  return (device.status.compatibility_status == "normal" ? 0 : 2) + burdens;
}

Result<Uuid> Availabilities::select_intermediary_device(PagingSourceType type, const Destinations& destinations) const {
  std::unordered_set<Uuid> candidates;
  const auto consider = [&](const Uuid& device) {
    if (!carries(device, kind_of(type).site_source_type)) candidates.insert(device);
  };
  for (const Uuid& id : destinations.physical_zones) {
    if (const Zone* zone = site_.zone(id)) std::ranges::for_each(zone->child_devices, consider, &Reference::id);
  }
  std::ranges::for_each(destinations.devices, consider);
  if (candidates.empty()) {
    for (const Device& device : site_.devices) {
      if (device.status.connection_state == "online") consider(device.id);
    }
  }
  if (candidates.empty()) {
    return internal_error("Could not auto assign paging source to a intermediary. No device provided.");
  }
  if (site_.sites.empty()) return internal_error("Could not find site.");

  const Device* best = nullptr;
  for (const Device& device : site_.devices) {
    if (candidates.contains(device.id) && (!best || rank(device, type) < rank(*best, type))) best = &device;
  }
  if (!best) return internal_error("Could not auto assign paging source to a intermediary. No device suitable.");
  return best->id;
}

std::span<const Row* const> Availabilities::rows_of(const Uuid& device) const {
  const auto found = rows_by_device_.find(device);
  if (found == rows_by_device_.end()) return {};
  return found->second;
}

bool Availabilities::carries(const Uuid& device, std::string_view site_source_type) const {
  return std::ranges::any_of(
      rows_of(device), [&](const Row* row) { return kind_of(row->source_type).site_source_type == site_source_type; });
}

bool Availabilities::is_leader(const Uuid& device) const {
  return !site_.sites.empty() && site_.sites.back().leader.id == device;
}

}  // namespace zoa_edge_api::paging_source
