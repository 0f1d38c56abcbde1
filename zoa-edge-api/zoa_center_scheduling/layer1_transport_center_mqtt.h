// The lowest layer of the center's calls: the envelope of an answer, its topic, and its place in the outgoing queue.
// Loop thread.
#pragma once

#include <optional>
#include <string>

#include "audio_common/clock.h"
#include "center_rpc/messages.h"
#include "zoa-edge-api/core/mqtt/outgoing_queue.h"
#include "zoa-edge-api/zoa_center_scheduling/error.h"

namespace zoa_edge_api::zoa_center_scheduling {

enum class ProtocolLayer : std::uint8_t { Transport, Rpc };

// Travels with one incoming message, and fills as far as that can be read. What it refers to outlives every request.
struct ReplyContext {
  OutgoingQueue& outgoing;
  const std::string& site_id;
  const audio_common::Clock& clock;
  std::optional<std::string> return_topic, ack_topic, context;
  ProtocolLayer layer = ProtocolLayer::Transport;  // whose violations' topic takes an error without a return topic
};

// Never waits: what the queue has no room for is dropped, and the center asks for the states. An Ack without a topic
// isn't sent.
void send(const ReplyContext& reply, const center_rpc::RpcMessage& message);
void send(const ReplyContext& reply, const CenterSchedulingError& error);

}  // namespace zoa_edge_api::zoa_center_scheduling
