// The background music that is on, as the API and its notifications tell it, and the request to change it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cuecaster/model/capabilities.h"
#include "json/json.h"

namespace cuecaster::model {

struct OngoingActivity {
  std::string activity_id;
  IntervalStateType type = IntervalStateType::unknown;
  std::optional<std::string> nice_name;
  std::optional<std::string> owner;
};
constexpr auto describe(json::As<OngoingActivity>) {
  using A = OngoingActivity;
  return json::record("OngoingActivity", json::closed, json::member("activityId", &A::activity_id),
                      json::member("type", &A::type), json::member("niceName", &A::nice_name),
                      json::member("owner", &A::owner));
}

struct OngoingState {
  std::optional<std::string> schedule_id;  // absent while no interval is on
  std::optional<std::string> schedule_entry_id;
  std::vector<OngoingActivity> activities;
  std::optional<std::uint64_t> activity_index;  // of the active one
};
constexpr auto describe(json::As<OngoingState>) {
  using S = OngoingState;
  return json::record("OngoingState", json::closed, json::member("scheduleId", &S::schedule_id),
                      json::member("scheduleEntryId", &S::schedule_entry_id),
                      json::member("activities", &S::activities), json::member("activityIndex", &S::activity_index));
}

using CapabilitiesByService = std::map<std::string, Capabilities>;

// The activity as the first service that declares it describes it; type "unknown" when none does.
OngoingActivity describe_activity(std::string_view activity_id, const CapabilitiesByService& services);

struct StateUpdate {
  std::optional<std::uint64_t> activity_index;  // absent: no activity
};
constexpr auto describe(json::As<StateUpdate>) {
  return json::record("StateUpdate", json::closed, json::member("activityIndex", &StateUpdate::activity_index));
}

}  // namespace cuecaster::model
