// The clients that watch the scheduler over their WebSockets, and what is pushed to them. Part of the shared context,
// used under its lock. Sending never waits: a session keeps what its client has not taken yet.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "cuecaster/model/configuration.h"
#include "cuecaster/model/ongoing_state.h"
#include "http/json_rpc.h"

namespace cuecaster::engine {

// The parameters of the compute resource; also what a client subscribes to.
struct ComputeQuery {
  std::string schedule_ids;  // one, or several separated by ","
  std::string date;          // "today" or YYYY-MM-DD
  std::uint32_t days = 0;

  auto operator<=>(const ComputeQuery&) const = default;
};

// "state/ongoing/..." of the site's music.
extern const std::string ongoing_state_path;

struct Notification {
  // The larger ones are shared among the messages that carry them.
  struct Body : std::variant<std::shared_ptr<const json::Value>, std::shared_ptr<const model::SchedulerConf>,
                             model::CapabilitiesByService, audio_common::DateTime, model::OngoingState> {
    using Body::variant::variant;
  };

  std::string path;
  Body body;
};
constexpr auto describe(json::As<Notification::Body>) {
  return json::choice<Notification::Body>("Body", json::untagged, "Value", "Configuration", "Capabilities", "Time",
                                          "OngoingState");
}

constexpr auto describe(json::As<Notification>) {
  return json::record("Params", json::closed, json::member("path", &Notification::path),
                      json::member("body", &Notification::body));
}

// A change computes the events of all subscriptions anew, each query once, while everybody waits: as text they may have
// this much together. A year with two hundred events a day takes most of it.
inline constexpr std::size_t most_subscribed = 48 << 20;
// Where the calendar has grown since. With the configuration one client can't have more unread.
inline constexpr std::size_t most_computed = http::most_held - (8 << 20);
// A client with no more than this gets it, whatever the others show: a month with 400 events a day.
inline constexpr std::size_t always_subscribed = 8 << 20;
// Looking for events takes its time even where there are none.
inline constexpr std::size_t least_subscribed = 16 << 10;

struct WebSocketClient {
  std::map<ComputeQuery, std::size_t> subscriptions;  // with the size of their events, or the least
  std::shared_ptr<http::Outgoing> sender;
};

// By the number that a client gets when it connects.
using WebSocketClients = std::map<std::uint32_t, WebSocketClient>;

std::size_t size_of_subscriptions(const WebSocketClient& client);
std::size_t size_of_subscriptions(const WebSocketClients& clients);  // what several have counts once

std::string build_notification(const Notification& notification);
std::string build_batch(const std::vector<Notification>& notifications);
// A batch of one, as a piece of a larger one.
enum class Place { First, Between, Last };
http::Outgoing::Text build_piece(const Notification& notification, Place place);

// A client that is gone is logged; its session removes it.
void send(http::Outgoing& client, http::Outgoing::Pieces message);
void send_to_all(const WebSocketClients& clients, std::string text);

}  // namespace cuecaster::engine
