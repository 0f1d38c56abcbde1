// The way of one schedule from its address into the content store and the scheduler. Whatever is about to be installed
// is on disk first, so that a deletion, or the next start after a crash, finds all of it.
#pragma once

#include "zoa-edge-api/zoa_center_scheduling/context.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Success: the schedule is Done, and disabled. After a failure its remains have been deleted as far as that goes.
Task<Result<>> create_center_schedule(Context& context, Uuid id, std::string url);

}  // namespace zoa_edge_api::zoa_center_scheduling
