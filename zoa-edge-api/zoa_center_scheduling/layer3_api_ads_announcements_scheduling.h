// The top layer of the center's calls: carries out its four methods. Each request runs in a task of its own.
#pragma once

#include "zoa-edge-api/zoa_center_scheduling/context.h"
#include "zoa-edge-api/zoa_center_scheduling/dezu_server_method.h"
#include "zoa-edge-api/zoa_center_scheduling/layer1_transport_center_mqtt.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Acknowledges at once and answers at the end, which for a creation is after all its downloads.
Task<> handle_request(Context& context, ReplyContext reply, DezuServerMethod method);

}  // namespace zoa_edge_api::zoa_center_scheduling
