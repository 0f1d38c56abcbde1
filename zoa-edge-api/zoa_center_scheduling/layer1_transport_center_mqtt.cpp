#include "zoa-edge-api/zoa_center_scheduling/layer1_transport_center_mqtt.h"

#include "audio_common/logging.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

constexpr std::string_view log_target = "zoa_center_scheduling::layer1_transport_center_mqtt";

std::optional<std::string> topic_of(const ReplyContext& reply, const center_rpc::RpcMessage& message) {
  if (std::holds_alternative<center_rpc::Ack>(message)) return reply.ack_topic;
  if (reply.return_topic) return reply.return_topic;
  const std::string_view layer = reply.layer == ProtocolLayer::Transport ? "transport" : "rpc";
  return fmt::format("site/{}/error/{}-protocol-violation", reply.site_id, layer);
}

}  // namespace

void send(const ReplyContext& reply, const center_rpc::RpcMessage& message) {
  auto topic = topic_of(reply, message);
  if (!topic) return;
  const center_rpc::CenterMqttPayload payload{.timestamp = center_rpc::now_millis(reply.clock),
                                              .message = {json::compact(message)}};
  if (reply.outgoing.try_send({std::move(*topic), json::compact(payload)})) return;
  audio_common::log::info(log_target, "Failed to send to Center. Ignored, likely due to shutdown or full queue: {}",
                          reply.outgoing.closed() ? "disconnected" : "full");
}

void send(const ReplyContext& reply, const CenterSchedulingError& error) {
  send(reply, center_rpc::ErrorResponse{.context = reply.context, .data = {json::compact(error_entry(error))}});
}

}  // namespace zoa_edge_api::zoa_center_scheduling
