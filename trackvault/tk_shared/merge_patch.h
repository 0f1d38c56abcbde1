// A partial update of several records in one request. Patches are JSON merge patches (RFC 7386): of the
// client data, or of a stream's whole JSON form. Plain values; Database::merge applies them.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "audio_common/content_ids.h"
#include "json/json.h"
#include "trackvault/tk_shared/tracklist.h"

namespace trackvault::tk_shared {

struct TracklistPatch {
  json::Value client_data;  // required also where only the order changes
  std::optional<TracklistOrder> default_order;
};
constexpr auto describe(json::As<TracklistPatch>) {
  return json::record("TracklistPatch", json::closed, json::member("clientData", &TracklistPatch::client_data),
                      json::member("defaultOrder", &TracklistPatch::default_order, json::omitted));
}

struct TrackPatch {
  json::Value client_data;
};
constexpr auto describe(json::As<TrackPatch>) {
  return json::record("TrackPatch", json::closed, json::member("clientData", &TrackPatch::client_data));
}

struct PlayerPatch {
  json::Value client_data;
};
constexpr auto describe(json::As<PlayerPatch>) {
  return json::record("PlayerPatch", json::closed, json::member("clientData", &PlayerPatch::client_data));
}

struct MergePatch {
  std::optional<std::map<TracklistId, TracklistPatch>> tracklists;
  std::optional<std::map<TrackId, TrackPatch>> tracks;
  std::optional<std::map<std::string, PlayerPatch>> players;
  std::optional<std::map<audio_common::WebRadioId, json::Value>> streams;
};
constexpr auto describe(json::As<MergePatch>) {
  return json::record("MergePatch", json::closed, json::member("tracklists", &MergePatch::tracklists, json::omitted),
                      json::member("tracks", &MergePatch::tracks, json::omitted),
                      json::member("players", &MergePatch::players, json::omitted),
                      json::member("streams", &MergePatch::streams, json::omitted));
}

}  // namespace trackvault::tk_shared
