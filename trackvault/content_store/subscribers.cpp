#include "trackvault/content_store/subscribers.h"

namespace trackvault::content_store {

using namespace tk_shared;

namespace {

constexpr std::size_t most_published_since = 100;

template <class Body>
struct Params {
  std::string path;
  Body body;
};
template <class Body>
constexpr auto describe(json::As<Params<Body>>) {
  return json::record("Params", json::open, json::member("path", &Params<Body>::path),
                      json::member("body", &Params<Body>::body));
}
template <class Body>
struct Notification {
  std::string method;
  Params<Body> params;
};
template <class Body>
constexpr auto describe(json::As<Notification<Body>>) {
  return json::record("Notification", json::open, json::member("method", &Notification<Body>::method),
                      json::member("params", &Notification<Body>::params));
}

http::Outgoing::Text text_of(const auto& notifications) {
  return std::make_shared<const std::string>(json::sorted_pretty(notifications));
}

}  // namespace

audio_common::Task<std::uint32_t> Subscribers::add(std::shared_ptr<http::Outgoing> client) {
  const auto turn = co_await joining_.lock();
  auto state = state_.lock();
  if (!state || state->published_since.size() > most_published_since) {
    state_ = state = std::make_shared<State>();
    Notification<FullState> notification{"set", {"", full_state_()}};
    auto make_text = [&] { return json::sorted_pretty(std::exchange(notification, {})); };
    state->text = co_await audio_common::blocking(std::move(make_text));
  }
  client->send(Text(state, &state->text));
  for (const Text& text : state->published_since) client->send(text);

  const std::uint32_t number = next_number_++;
  clients_.insert_or_assign(number, std::move(client));
  co_return number;
}

void Subscribers::publish_changes(Changes changes) {
  if (changes.empty()) return;
  const auto state = state_.lock();
  if (clients_.empty() && !state) return;

  std::vector<Notification<ContentChangeKind>> notifications;
  for (ContentChange& change : changes) {
    notifications.push_back({std::string(change.method()), {change.path_text(), std::move(change.kind)}});
  }
  const Text text = notifications.size() == 1 ? text_of(notifications.front()) : text_of(notifications);
  if (state) state->published_since.push_back(text);
  for (const auto& [number, client] : clients_) client->send(text);
}

}  // namespace trackvault::content_store
