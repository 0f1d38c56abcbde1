// Where a paging source stands among the others. Computes only.
#pragma once

#include <optional>
#include <vector>

#include "zoa-edge-api/core/api_router/resource_change.h"
#include "zoa-edge-api/resource_impls/paging_source/db.h"

namespace zoa_edge_api::paging_source {

// A name becomes the number beyond those of all other paging sources. The zone need not exist yet.
std::int16_t resolve_paging_prio(const Prio& prio, const AudioSite& site, const Uuid& zone);

struct PriorityPlacement {
  std::optional<std::int16_t> priority;
  PriorityMoves moves;
  std::vector<ResourceChange> notifications;  // of the moves
};
// Where any other selection has that priority, every other paging source at or below it goes down by one.
PriorityPlacement place_priority(const std::optional<Prio>& prio, const AudioSite& site, const Rows& rows,
                                 const Uuid& zone);

// The priorities from before those moves, of the selections that are still there.
PriorityMoves moves_undone(const PriorityMoves& moves, const AudioSite& site);

}  // namespace zoa_edge_api::paging_source
