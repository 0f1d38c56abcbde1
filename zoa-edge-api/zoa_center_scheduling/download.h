// Fetches a schedule's document from the address that the center has named, through the content store's default proxy.
#pragma once

#include "zoa-edge-api/zoa_center_scheduling/center_schedule.h"
#include "zoa-edge-api/zoa_center_scheduling/context.h"

namespace zoa_edge_api::zoa_center_scheduling {

// What may pass by itself is tried eight times, within two minutes of waiting.
Task<Result<CenterSchedule>> download_center_schedule(Context& context, std::string url);

}  // namespace zoa_edge_api::zoa_center_scheduling
