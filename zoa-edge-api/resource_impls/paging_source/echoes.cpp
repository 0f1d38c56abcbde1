#include "zoa-edge-api/resource_impls/paging_source/echoes.h"

#include <algorithm>

namespace zoa_edge_api::paging_source {

namespace {

constexpr std::size_t most_expected = 64;  // while the broker is away none comes; one that is dropped costs a reading

bool is_in_step(const AudioSite& site, const Rows& rows) {
  const auto plays = [&](const Row& row) { return walk_zone(site, row.zone_id, WalkTo::selection).has_value(); };
  const auto is_known = [&](const Zone* zone) {
    return zone->has(ZoneTag::InternalCreated) || std::ranges::count(rows, zone->id, &Row::zone_id) > 0;
  };
  return std::ranges::all_of(rows, plays) && std::ranges::all_of(paging_source_zones(site), is_known);
}

}  // namespace

void Echoes::expect(const Batch& batch, const AudioSite& site, const Rows& rows) {
  if (!is_in_step(site, rows)) return;
  for (const JsonPatchEntry& entry : batch) {
    if (entry.op == PatchOperation::Replace || !entry.path.starts_with("/sourceSelections/")) continue;
    if (expected_.size() == most_expected) expected_.pop_front();
    expected_.emplace_back(entry.op, entry.path);
  }
}

bool Echoes::take(PatchOperation op, std::string_view collection, std::string_view record) {
  const auto found = std::ranges::find(expected_, std::pair(op, fmt::format("/{}/{}", collection, record)));
  if (found == expected_.end()) return false;
  expected_.erase(found);
  return true;
}

}  // namespace zoa_edge_api::paging_source
