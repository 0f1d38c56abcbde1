#include "zoa-edge-api/zoa_center_scheduling/layer2_rpc.h"

#include "audio_common/logging.h"

namespace zoa_edge_api::zoa_center_scheduling {

Result<std::optional<DezuServerMethod>> handle_incoming(std::string_view payload, ReplyContext& reply) {
  auto envelope = json::read<center_rpc::CenterMqttPayload>(payload);
  if (!envelope) return fail(Kind::TransportParseError, envelope.error().message());
  reply.return_topic = std::move(envelope->return_topic);
  reply.ack_topic = std::move(envelope->ack_topic);
  reply.layer = ProtocolLayer::Rpc;

  const auto message = json::read<center_rpc::RpcMessage>(envelope->message.text);
  if (!message) return fail(Kind::RpcParseError, message.error().message());
  const auto* request = std::get_if<center_rpc::Request>(&*message);
  if (!request) {
    constexpr std::string_view names[] = {"Request", "Ack", "OkResponse", "ErrorResponse"};
    audio_common::log::info("zoa_center_scheduling::layer2_rpc",
                            "Received unexpected {} from Center without a preceding Request. Ignoring.",
                            names[message->index()]);
    return std::nullopt;
  }
  reply.context = request->context;
  if (!reply.return_topic) {
    return fail(Kind::TransportUnableToReply,
                "rpc request over mqtt transport without mqttReturnTopic set is not allowed");
  }

  auto method = json::read<DezuServerMethod>(request->method.text);
  if (!method) return fail(Kind::ApplicationParseError, method.error().message());
  return std::move(*method);
}

}  // namespace zoa_edge_api::zoa_center_scheduling
