// Takes a schedule away: from the scheduler, from the content store, and last from our own file. Its entry is Deleting
// on disk before anything is removed, so that the next deletion or the next start finishes what has failed half way.
#pragma once

#include "zoa-edge-api/zoa_center_scheduling/context.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Of the schedule that has this id now, not of a later one. Aborts its creation. Stops at the first refusal, but begins
// again when a service has crashed meanwhile. An id that isn't stored is a success.
Task<Result<>> delete_center_schedule(Context& context, Uuid id);

// At the start, before any request: all that never became Done. Failures are logged, and each removal is tried.
Task<> delete_incomplete_schedules(Context& context);

}  // namespace zoa_edge_api::zoa_center_scheduling
