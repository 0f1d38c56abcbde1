// Makes of the center's document what the content store and the scheduler understand. Its tracks become tracks, its
// library and playlists tracklists, and each of its entries a trigger action with a schedule entry that fires it.
// Computes only; any thread may call it.
#pragma once

#include <string>

#include "zoa-edge-api/zoa_center_scheduling/center_schedule.h"
#include "zoa-edge-api/zoa_center_scheduling/db.h"
#include "zoa-edge-api/zoa_center_scheduling/error.h"

namespace zoa_edge_api::zoa_center_scheduling {

struct Installation {
  ScheduleData data;
  std::string content;   // the body for the content store
  std::string schedule;  // the body for the scheduler; disabled
};

// Refuses with the document's first fault. Rows, actions and entries get fresh ids each time. Whether an entry's track
// or time makes sense is for the two services to judge.
Result<Installation> convert(const Uuid& requested_id, const CenterSchedule& document);

}  // namespace zoa_edge_api::zoa_center_scheduling
