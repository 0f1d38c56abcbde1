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

std::vector<const SourceSelection*> selections_of(const AudioSite& site, const Zone& zone) {
  std::vector<const SourceSelection*> selections;
  const auto* const config = zone.destination_config ? site.destination_config(zone.destination_config->id) : nullptr;
  if (!config) return selections;
  for (const Reference& listed : config->source_selections) {
    if (const SourceSelection* selection = site.source_selection(listed.id)) selections.push_back(selection);
  }
  std::ranges::sort(selections);  // they lie in one list, in the site's order
  return selections;
}

const Zone* paging_zone(const AudioSite& site, const Uuid& id) {
  const Zone* const zone = site.zone(id);
  return zone && zone->has(ZoneTag::PagingSource) ? zone : nullptr;
}

bool collides(std::int16_t prio, const AudioSite& site, const Zone* own_zone) {
  const SourceSelection* const own = own_zone ? first_selection_of(site, *own_zone, true) : nullptr;
  if (own_zone && !own) return false;
  return std::ranges::any_of(site.source_selections,
                             [&](const SourceSelection& other) { return &other != own && other.prio == prio; });
}

}  // namespace

const SourceSelection* first_selection_of(const AudioSite& site, const Zone& zone, bool with_prio) {
  for (const SourceSelection* selection : selections_of(site, zone)) {
    if (selection->prio || !with_prio) return selection;
  }
  return nullptr;
}

std::int16_t resolve_paging_prio(const Prio& prio, const AudioSite& site, const Uuid& zone) {
  if (const auto* const number = std::get_if<std::int16_t>(&prio)) return *number;
  std::vector<std::int16_t> taken;
  for (const Zone* paging : paging_source_zones(site)) {
    for (const SourceSelection* selection : selections_of(site, *paging)) {
      taken.push_back(selection->prio.value_or(usual_prio));
    }
  }
  if (taken.empty()) taken.push_back(usual_prio);

  const bool lowest = std::get<NamedPrio>(prio) == NamedPrio::Lowest;
  const std::int16_t end = lowest ? std::ranges::min(taken) : std::ranges::max(taken);
  const Zone* const own_zone = paging_zone(site, zone);
  const SourceSelection* const own = own_zone ? first_selection_of(site, *own_zone) : nullptr;
  if (own && own->prio == end) return end;
  if (lowest) return stepped(end, -1);
  return end == top_of_paging ? end : stepped(end, 1);
}

PriorityPlacement place_priority(const std::optional<Prio>& prio, const AudioSite& site, const Rows& rows,
                                 const Uuid& zone) {
  if (!prio) return {};
  const std::int16_t priority = resolve_paging_prio(*prio, site, zone);
  PriorityPlacement placement{priority};
  if (!collides(priority, site, paging_zone(site, zone))) return placement;

  std::unordered_set<Uuid> seen;  // configs and selections: what two rows share moves once
  for (const Row& row : rows) {
    const Zone* const other = row.zone_id == zone ? nullptr : paging_zone(site, row.zone_id);
    if (!other || !other->destination_config || !seen.insert(other->destination_config->id).second) continue;
    const auto selections = selections_of(site, *other);
    const auto selection = std::ranges::find_if(
        selections, [&](const SourceSelection* listed) { return listed->prio && seen.insert(listed->id).second; });
    if (selection == selections.end()) continue;
    const std::int16_t former = *(*selection)->prio;
    if (former > priority || former == Limits::min()) continue;
    const std::int16_t lowered = stepped(former, -1);
    placement.moves.push_back({(*selection)->id, lowered});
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
