// A trigger action: a saved instruction that a player carries out when the scheduler triggers it. Its id is a
// text; where that text is a UUID, ids are compared as UUIDs (Database::trigger_action). Plain values.
#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "json/json.h"
#include "trackvault/tk_shared/tracklist.h"

namespace trackvault::tk_shared {

struct PlayTracklist {
  TracklistId id;
  std::uint32_t number_of_tracks = 0;

  bool operator==(const PlayTracklist&) const = default;
};
constexpr auto describe(json::As<PlayTracklist>) {
  return json::record("PlayTracklist", json::closed, json::member("id", &PlayTracklist::id),
                      json::member("numberOfTracks", &PlayTracklist::number_of_tracks));
}

// QueueAndSetPlaying: queue the rows and play (announcements).
// PlayTracklistSlotThenPause: play some tracks of a tracklist, then pause (advertisements).
struct TriggerActionKind : std::variant<InsertRowsParams, PlayTracklist> {
  using variant::variant;
};
constexpr auto describe(json::As<TriggerActionKind>) {
  return json::choice<TriggerActionKind>("TriggerActionKind", json::external, "QueueAndSetPlaying",
                                         "PlayTracklistSlotThenPause");
}

struct TriggerAction {
  json::Value client_data;
  TriggerActionKind action;

  bool operator==(const TriggerAction&) const = default;
};
constexpr auto describe(json::As<TriggerAction>) {
  return json::record("TriggerAction", json::closed, json::member("clientData", &TriggerAction::client_data),
                      json::member("action", &TriggerAction::action));
}

std::string random_trigger_action_id();  // 32 digits without hyphens

struct CreateTriggerActionParams {
  std::string id = random_trigger_action_id();
  TriggerAction data;
};
constexpr auto describe(json::As<CreateTriggerActionParams>) {
  return json::record("CreateTriggerActionParams", json::closed,
                      json::member("id", &CreateTriggerActionParams::id, json::defaulted),
                      json::member("data", &CreateTriggerActionParams::data));
}

}  // namespace trackvault::tk_shared
