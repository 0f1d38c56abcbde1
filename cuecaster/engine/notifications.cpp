#include "cuecaster/engine/notifications.h"

#include "audio_common/logging.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

const std::string ongoing_state_path = fmt::format("state/ongoing/{}", model::music_state_id);

namespace {

struct Message {
  http::JsonRpcVersion jsonrpc = http::JsonRpcVersion::v2;
  std::string method = "set";
  Notification params;
};
constexpr auto describe(json::As<Message>) {
  return json::record("Notification", json::closed, json::member("jsonrpc", &Message::jsonrpc),
                      json::member("method", &Message::method), json::member("params", &Message::params));
}

}  // namespace

std::size_t size_of_subscriptions(const WebSocketClient& client) {
  std::size_t sum = 0;
  for (const auto& [query, size] : client.subscriptions) sum += size;
  return sum;
}

std::size_t size_of_subscriptions(const WebSocketClients& clients) {
  WebSocketClient all;
  for (const auto& [number, client] : clients) {
    all.subscriptions.insert(client.subscriptions.begin(), client.subscriptions.end());
  }
  return size_of_subscriptions(all);
}

std::string build_notification(const Notification& notification) {
  return json::pretty(Message{.params = notification});
}

std::string build_batch(const std::vector<Notification>& notifications) {
  std::vector<Message> messages;
  for (const Notification& notification : notifications) messages.push_back({.params = notification});
  return json::pretty(messages);
}

http::Outgoing::Text build_piece(const Notification& notification, Place place) {
  std::string batch = build_batch({notification});
  if (place != Place::First) batch.front() = ',';
  if (place != Place::Last) batch.resize(batch.size() - 2);  // "\n]"
  return std::make_shared<const std::string>(std::move(batch));
}

void send(http::Outgoing& client, http::Outgoing::Pieces message) {
  if (client.send(std::move(message))) return;
  audio_common::log::error("cuecaster::scheduler_monitor", "Client is probably gone. Its session has ended.");
}

void send_to_all(const WebSocketClients& clients, std::string text) {
  if (clients.empty()) return;
  const auto shared = std::make_shared<const std::string>(std::move(text));
  for (const auto& [number, client] : clients) send(*client.sender, {shared});
}

}  // namespace cuecaster::engine
