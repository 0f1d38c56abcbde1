// What a schedulable service says it can do: json::read<Capabilities>(payload). A newer announcement
// replaces the older one whole. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "cuecaster/model/name_set.h"
#include "json/json.h"

namespace cuecaster::model {

enum class IntervalStateType : std::uint8_t { QRUX, lineIn, playlist, library, webstream, unknown };
constexpr auto describe(json::As<IntervalStateType>) {
  return json::names("IntervalStateType", "QRUX", "lineIn", "playlist", "library", "webstream", "unknown");
}

// A source that can play while an interval lasts. What else a service tells of it, such as a stream's
// address and password, is dropped when read.
struct IntervalStateData {
  std::optional<std::string> nice_name;
  IntervalStateType type = IntervalStateType::unknown;
  std::string belongs_to;  // the schedulable instance
  std::string owner;
};
constexpr auto describe(json::As<IntervalStateData>) {
  using D = IntervalStateData;
  return json::record("IntervalStateData", json::open, json::member("niceName", &D::nice_name),
                      json::member("type", &D::type), json::member("belongsTo", &D::belongs_to),
                      json::member("owner", &D::owner));
}

struct Capabilities {
  NameSet schedulable_instances;
  std::map<std::string, IntervalStateData> interval_states;  // by activity id
  NameSet trigger_actions;
};
constexpr auto describe(json::As<Capabilities>) {
  return json::record("Capabilities", json::closed,
                      json::member("schedulableInstances", &Capabilities::schedulable_instances),
                      json::member("intervalStates", &Capabilities::interval_states),
                      json::member("triggerActions", &Capabilities::trigger_actions));
}

}  // namespace cuecaster::model
