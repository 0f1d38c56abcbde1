// What the edge API posts to the store when the center schedules content of its own. Plain values.
#pragma once

#include <map>
#include <string>

#include "json/json.h"
#include "trackvault/tk_shared/track.h"
#include "trackvault/tk_shared/tracklist.h"
#include "trackvault/tk_shared/trigger_action.h"

namespace trackvault::tk_shared {

struct CenterContent {
  std::map<TrackId, Track> tracks;
  std::map<TracklistId, Tracklist> tracklists;
  std::map<std::string, TriggerAction> trigger_actions;
};
constexpr auto describe(json::As<CenterContent>) {
  return json::record("CenterContent", json::open, json::member("tracks", &CenterContent::tracks),
                      json::member("tracklists", &CenterContent::tracklists),
                      json::member("trigger_actions", &CenterContent::trigger_actions));
}

}  // namespace trackvault::tk_shared
