// Everything that an API client sees of the store: the answer to a read of the state, and a new subscriber's
// first message. Its database is a shared copy, so that the text can be made by another thread.
#pragma once

#include <map>
#include <string>

#include "json/json.h"
#include "trackvault/tk_shared/full_db.h"
#include "trackvault/tk_shared/player_state.h"
#include "trackvault/tk_shared/storage_location.h"

namespace trackvault::tk_shared {

struct DeviceState {
  StorageLocation storage_location = StorageLocation::Undecided;
};
constexpr auto describe(json::As<DeviceState>) {
  return json::record("DeviceState", json::open, json::member("storageLocation", &DeviceState::storage_location));
}

struct RunState {
  std::map<std::string, PlayerState> players;
  TrackStates tracks;
};
constexpr auto describe(json::As<RunState>) {
  return json::record("RunState", json::open, json::member("players", &RunState::players),
                      json::member("tracks", &RunState::tracks));
}

struct FullState {
  FullDB db;
  DeviceState device;
  RunState state;
};
constexpr auto describe(json::As<FullState>) {
  return json::record("FullState", json::open, json::member("db", &FullState::db),
                      json::member("device", &FullState::device), json::member("state", &FullState::state));
}

}  // namespace trackvault::tk_shared
