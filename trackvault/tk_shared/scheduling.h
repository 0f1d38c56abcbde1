// What the scheduler sends to the store, and why something plays. Plain values.
#pragma once

#include <map>
#include <string>

#include "audio_common/content_ids.h"
#include "json/json.h"

namespace trackvault::tk_shared {

using audio_common::ScheduleEntryId;
using audio_common::ScheduleId;

// The schedule entry that started what a player plays.
struct SchedulingReason {
  ScheduleId schedule_id;
  ScheduleEntryId schedule_entry_id;

  bool operator==(const SchedulingReason&) const = default;
};
constexpr auto describe(json::As<SchedulingReason>) {
  return json::record("SchedulingReason", json::closed, json::member("scheduleId", &SchedulingReason::schedule_id),
                      json::member("scheduleEntryId", &SchedulingReason::schedule_entry_id));
}

// The schedule entry behind an ongoing state. The same two members as a reason, but others may stand beside them.
struct StateUpdateParams {
  ScheduleId schedule_id;
  ScheduleEntryId schedule_entry_id;

  bool operator==(const StateUpdateParams&) const = default;
  SchedulingReason reason() const { return {schedule_id, schedule_entry_id}; }
};
constexpr auto describe(json::As<StateUpdateParams>) {
  return json::record("StateUpdateParams", json::open, json::member("scheduleId", &StateUpdateParams::schedule_id),
                      json::member("scheduleEntryId", &StateUpdateParams::schedule_entry_id));
}

// The ongoing states of one player, by activity id: a tracklist, a trigger action or a stream. The scheduler names them
// in the order in which they began.
using PlayerStates = json::Members<StateUpdateParams>;
// The scheduler's state message: every player's complete set, by player id.
using SchedulerStates = std::map<std::string, PlayerStates>;

struct TriggerMessage {
  std::string action;    // the trigger action's id
  std::string instance;  // the player it runs on
  ScheduleId schedule_id;
  ScheduleEntryId schedule_entry_id;

  bool operator==(const TriggerMessage&) const = default;
};
constexpr auto describe(json::As<TriggerMessage>) {
  return json::record("TriggerMessage", json::closed, json::member("action", &TriggerMessage::action),
                      json::member("instance", &TriggerMessage::instance),
                      json::member("scheduleId", &TriggerMessage::schedule_id),
                      json::member("scheduleEntryId", &TriggerMessage::schedule_entry_id));
}

}  // namespace trackvault::tk_shared
