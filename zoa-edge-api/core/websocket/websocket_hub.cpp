#include "zoa-edge-api/core/websocket/websocket_hub.h"

#include "audio_common/logging.h"

namespace zoa_edge_api {

namespace {

http::Outgoing::Text notification(std::vector<WebsocketChange> entries) {
  const WebsocketNotification message{.params = {"zoa-dezu/internal", std::move(entries)}};
  return std::make_shared<const std::string>(json::compact(message));
}

}  // namespace

void WebsocketHub::push_notification(std::vector<ResourceChange> changes) {
  auto entries = flatten_patch_operations(std::move(changes));
  if (entries.empty() || clients_.empty()) return;
  const auto text = notification(std::move(entries));
  for (const auto& [number, client] : clients_) {
    if (client->send(text)) continue;
    audio_common::log::warn("zoa_dezu_api::websocket",
                            "Failed to push websocket request to queue. The session of client {} has ended.", number);
  }
}

Task<std::uint32_t> WebsocketHub::on_connected(std::shared_ptr<http::Outgoing> client) {
  auto state = co_await whole_state_();
  client->send(notification(flatten_patch_operations(std::move(state))));
  clients_[++last_number_] = std::move(client);
  co_return last_number_;
}

Task<WebsocketHub::Result> WebsocketHub::on_request(std::uint32_t, const std::shared_ptr<http::Outgoing>&,
                                                    http::JsonRpc request) {
  auto error = audio_common::unsupported_method_error(request.params.path, request.method);
  error.domain = audio_common::ApiErrorKind::UnsupportedMethod;
  co_return std::unexpected(std::move(error));
}

Task<> WebsocketHub::on_closed(std::uint32_t client_number) {
  clients_.erase(client_number);
  co_return;
}

}  // namespace zoa_edge_api
