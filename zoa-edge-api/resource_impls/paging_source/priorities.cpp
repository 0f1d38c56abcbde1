#include "zoa-edge-api/resource_impls/paging_source/priorities.h"

#include <algorithm>
#include <limits>
#include <unordered_set>

namespace zoa_edge_api::paging_source {

namespace {

using Limits = std::numeric_limits<std::int16_t>;

constexpr std::int16_t usual_prio = 4500;  // of a selection that has none
constexpr std::int16_t top_of_paging = 4999;

std::int16_t stepped(std::int16_t prio, int step) {
  return static_cast<std::int16_t>(std::clamp<int>(prio + step, Limits::min(), Limits::max()));
}

}  // namespace

std::int16_t resolve_paging_prio(const Prio& prio, const AudioSite& site, const Uuid& zone) {
  if (const auto* const number = std::get_if<std::int16_t>(&prio)) return *number;
  std::vector<std::int16_t> taken;
  for (const Zone* paging : paging_source_zones(site)) {
    for (const SourceSelection* selection : selections_of(site, paging->destination_config)) {
      taken.push_back(selection->prio.value_or(usual_prio));
    }
  }
  if (taken.empty()) taken.push_back(usual_prio);

  const bool lowest = std::get<NamedPrio>(prio) == NamedPrio::Lowest;
  const std::int16_t end = lowest ? std::ranges::min(taken) : std::ranges::max(taken);
  const SourceSelection* const own = walk_zone(site, zone).selection;
  if (own && own->prio == end) return end;
  if (lowest) return stepped(end, -1);
  return end == top_of_paging ? end : stepped(end, 1);
}

PriorityPlacement place_priority(const std::optional<Prio>& prio, const AudioSite& site, const Rows& rows,
                                 const Uuid& zone) {
  if (!prio) return {};
  const std::int16_t priority = resolve_paging_prio(*prio, site, zone);
  PriorityPlacement placement{priority};
  const ZoneChain own = walk_zone(site, zone);
  if (own.zone && !(own.selection && own.selection->prio)) return placement;
  const auto collides = [&](const SourceSelection& other) { return &other != own.selection && other.prio == priority; };
  if (std::ranges::none_of(site.source_selections, collides)) return placement;

  std::unordered_set<const SourceSelection*> seen{own.selection};  // what two rows share moves once
  for (const Row& row : rows) {
    const SourceSelection* const selection = walk_zone(site, row.zone_id).selection;
    if (!selection || !selection->prio || !seen.insert(selection).second) continue;
    const std::int16_t former = *selection->prio;
    if (former > priority || former == Limits::min()) continue;
    const std::int16_t lowered = stepped(former, -1);
    placement.moves.push_back({selection->id, lowered});
    placement.notifications.push_back(
        ResourceChange::replace(instance_path("pagingSources/instances", row.id) + "/prio", lowered));
  }
  return placement;
}

PriorityMoves moves_undone(const PriorityMoves& moves, const AudioSite& site) {
  PriorityMoves former;
  for (const auto& [id, prio] : moves) {
    if (site.source_selection(id)) former.push_back({id, stepped(prio, 1)});
  }
  return former;
}

}  // namespace zoa_edge_api::paging_source
