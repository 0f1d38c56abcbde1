#include "trackvault/content_store/subscribers.h"

#include "base/at_end.h"

namespace trackvault::content_store {

using namespace tk_shared;

namespace {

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
  Text state = state_text_.lock();
  if (!state) {
    published_meanwhile_.clear();
    is_making_text_ = true;
    const base::AtEnd made([this] { is_making_text_ = false; });
    Notification<FullState> notification{"set", {"", full_state_()}};
    auto make_text = [&] { return text_of(std::exchange(notification, {})); };
    state = co_await audio_common::blocking(std::move(make_text));
  }
  client->send(state);
  if (published_meanwhile_.empty()) state_text_ = state;
  for (Text& text : std::exchange(published_meanwhile_, {})) client->send(std::move(text));

  const std::uint32_t number = next_number_++;
  clients_.insert_or_assign(number, std::move(client));
  co_return number;
}

void Subscribers::publish_changes(Changes changes) {
  if (changes.empty()) return;
  state_text_.reset();
  if (clients_.empty() && !is_making_text_) return;

  std::vector<Notification<ContentChangeKind>> notifications;
  for (ContentChange& change : changes) {
    notifications.push_back({std::string(change.method()), {change.path_text(), std::move(change.kind)}});
  }
  const Text text = notifications.size() == 1 ? text_of(notifications.front()) : text_of(notifications);
  if (is_making_text_) published_meanwhile_.push_back(text);
  for (const auto& [number, client] : clients_) client->send(text);
}

}  // namespace trackvault::content_store
