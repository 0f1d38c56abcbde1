// One call of the API, ready to be carried out: made by the parser of requests, consumed by
// Trackvault::execute_api_call. Plain values.
#pragma once

#include <optional>
#include <string>
#include <variant>

#include "json/value.h"
#include "trackvault/tk_shared/player.h"
#include "trackvault/tk_shared/stream.h"
#include "trackvault/tk_shared/tracklist.h"
#include "trackvault/tk_shared/trigger_action.h"

namespace trackvault::content_store {

using namespace tk_shared;

struct DbMerge {
  json::Value patch;  // read as a MergePatch by the database
};
struct SetDefaultProxy {
  std::optional<Proxy> proxy;  // none clears it
};
struct SetAllowApiCallsOverExternalMqtt {
  bool allow;
};
struct RemoveTracklist {
  TracklistId id;
};
struct RemoveStream {
  WebRadioId id;
};
struct RemovePlayer {
  std::string id;
};
struct RemoveTriggerAction {
  std::string ids;  // one, or several joined by commas
};
struct TracklistMethod {
  TracklistId id;
  TracklistInstanceMethod method;
};
struct PlayerMethod {
  std::string id;
  PlayerInstanceMethod method;
};
struct MigrateToExternal {};

struct ApiCall : std::variant<DbMerge, CreateTracklistParams, CreateStreamParams, CreatePlayerInstanceParams,
                              CreateTriggerActionParams, RemoveTagsParams, SetDefaultProxy,
                              SetAllowApiCallsOverExternalMqtt, RemoveTracklist, RemoveStream, RemovePlayer,
                              RemoveTriggerAction, TracklistMethod, PlayerMethod, MigrateToExternal> {
  using variant::variant;
};

}  // namespace trackvault::content_store
