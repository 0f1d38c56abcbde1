// The middle layer of the center's calls: finds the request in a received payload. Keeps nothing between messages.
#pragma once

#include <optional>
#include <string_view>

#include "zoa-edge-api/zoa_center_scheduling/dezu_server_method.h"
#include "zoa-edge-api/zoa_center_scheduling/layer1_transport_center_mqtt.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Reads the envelope, its message and that one's method, and notes in `reply` where answers go, also those to a fault
// in a later step. Gives the method to be carried out; none for a message that is no request.
Result<std::optional<DezuServerMethod>> handle_incoming(std::string_view payload, ReplyContext& reply);

}  // namespace zoa_edge_api::zoa_center_scheduling
