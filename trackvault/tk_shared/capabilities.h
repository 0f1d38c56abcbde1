// What the store offers to the scheduler: its players, what they can play while an interval of a schedule
// runs, and its trigger actions. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "json/json.h"

namespace trackvault::tk_shared {

// {"id": {}, "other": {}}
struct IdSet {
  std::set<std::string> ids;

  bool operator==(const IdSet&) const = default;
};
struct NoMembers {};
constexpr auto describe(json::As<NoMembers>) { return json::record("NoMembers", json::open); }
std::expected<IdSet, std::string> read_id_set(std::map<std::string, NoMembers>&& wire);
std::map<std::string, NoMembers> write_id_set(const IdSet& set);
constexpr auto describe(json::As<IdSet>) {
  return json::through<IdSet, std::map<std::string, NoMembers>>(&read_id_set, &write_id_set);
}

enum class IntervalStateType : std::uint8_t { QRUX, lineIn, playlist, library, webstream, unknown };
constexpr auto describe(json::As<IntervalStateType>) {
  return json::names("IntervalStateType", "QRUX", "lineIn", "playlist", "library", "webstream", "unknown");
}

struct IntervalState {
  std::optional<std::string> nice_name;
  IntervalStateType type = IntervalStateType::unknown;
  std::string belongs_to;
  std::string owner;
  // Of a web stream only. `auth` is null, or the user and a digest; the password itself is never in it, because the
  // message is retained by the broker.
  std::optional<std::string> url;
  std::optional<json::Value> auth;

  bool operator==(const IntervalState&) const = default;
};
constexpr auto describe(json::As<IntervalState>) {
  return json::record("IntervalState", json::open, json::member("niceName", &IntervalState::nice_name),
                      json::member("type", &IntervalState::type), json::member("belongsTo", &IntervalState::belongs_to),
                      json::member("owner", &IntervalState::owner),
                      json::member("url", &IntervalState::url, json::omitted),
                      json::member("auth", &IntervalState::auth, json::omitted));
}
using IntervalStates = std::map<std::string, IntervalState>;

struct Capabilities {
  IdSet schedulable_instances;
  IntervalStates interval_states;
  IdSet trigger_actions;

  bool operator==(const Capabilities&) const = default;
};
constexpr auto describe(json::As<Capabilities>) {
  return json::record("Capabilities", json::open,
                      json::member("schedulableInstances", &Capabilities::schedulable_instances),
                      json::member("intervalStates", &Capabilities::interval_states),
                      json::member("triggerActions", &Capabilities::trigger_actions));
}

}  // namespace trackvault::tk_shared
