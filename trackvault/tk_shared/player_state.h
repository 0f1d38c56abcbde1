// What a player does and plays: reported by its process, kept and published by the store, read back by the
// server report. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/calendar.h"
#include "audio_common/content_ids.h"
#include "json/json.h"
#include "trackvault/tk_shared/scheduling.h"
#include "trackvault/tk_shared/track.h"
#include "trackvault/tk_shared/tracklist.h"

namespace trackvault::tk_shared {

using audio_common::WebRadioId;

enum class PlayerErrorClass : std::uint8_t {
  Unclassified,
  SoundOutputTemporaryIssue,
  WebRadioStreamConnectivityTemporaryIssue,
  WebRadioStreamConfigurationFatalError,
  UnableToPlayEmptyTracklists,
  UnableToPlayTracklistsWithNoExistingAndWorkingTracks,
};
constexpr auto describe(json::As<PlayerErrorClass>) {
  return json::names("PlayerErrorClass", "Unclassified", "SoundOutputTemporaryIssue",
                     "WebRadioStreamConnectivityTemporaryIssue", "WebRadioStreamConfigurationFatalError",
                     "UnableToPlayEmptyTracklists", "UnableToPlayTracklistsWithNoExistingAndWorkingTracks");
}

// {"status": "Playing"}, {"status": "Error", "reason": "Unclassified"}
namespace player_status {
struct Stopped {
  bool operator==(const Stopped&) const = default;
};
struct Pending {
  bool operator==(const Pending&) const = default;
};
struct Playing {
  bool operator==(const Playing&) const = default;
};
struct Error {
  PlayerErrorClass reason;

  bool operator==(const Error&) const = default;
};
constexpr auto describe(json::As<Error>) {
  return json::variant_record("PlayerStatus::Error", json::open, json::member("reason", &Error::reason));
}
}  // namespace player_status

struct PlayerStatus
    : std::variant<player_status::Stopped, player_status::Pending, player_status::Playing, player_status::Error> {
  using variant::variant;
};
constexpr auto describe(json::As<PlayerStatus>) {
  return json::choice<PlayerStatus>("PlayerStatus", json::internal("status"), "Stopped", "Pending", "Playing", "Error");
}

// The state of a web-radio connection: {"kind": "Buffering"}, {"kind": "Error", "data": "what went wrong"}
namespace streaming_status {
struct Connecting {
  bool operator==(const Connecting&) const = default;
};
struct ParsingPlaylist {
  bool operator==(const ParsingPlaylist&) const = default;
};
struct Buffering {
  bool operator==(const Buffering&) const = default;
};
struct Playing {
  bool operator==(const Playing&) const = default;
};
using Error = std::string;
struct BadQuality {
  bool operator==(const BadQuality&) const = default;
};
struct UserPausedDisconnected {
  bool operator==(const UserPausedDisconnected&) const = default;
};
}  // namespace streaming_status

struct StreamingStatus : std::variant<streaming_status::Connecting, streaming_status::ParsingPlaylist,
                                      streaming_status::Buffering, streaming_status::Playing, streaming_status::Error,
                                      streaming_status::BadQuality, streaming_status::UserPausedDisconnected> {
  using variant::variant;
};
constexpr auto describe(json::As<StreamingStatus>) {
  return json::choice<StreamingStatus>("StreamingStatus", json::adjacent("kind", "data", json::open), "Connecting",
                                       "ParsingPlaylist", "Buffering", "Playing", "Error", "BadQuality",
                                       "UserPausedDisconnected");
}

struct CurrentTrack {
  TracklistRow row;

  bool operator==(const CurrentTrack&) const = default;
};
constexpr auto describe(json::As<CurrentTrack>) {
  return json::record("CurrentTrack", json::closed, json::member("row", &CurrentTrack::row));
}

struct CurrentStream {
  WebRadioId web_radio_id;
  std::optional<StreamingStatus> status;  // none until the player reports one
  Metadata metadata;

  bool operator==(const CurrentStream&) const = default;
};
constexpr auto describe(json::As<CurrentStream>) {
  return json::record("CurrentStream", json::closed, json::member("webRadioId", &CurrentStream::web_radio_id),
                      json::member("status", &CurrentStream::status, json::mandatory),
                      json::flattened(&CurrentStream::metadata));
}

struct CurrentItem : std::variant<CurrentTrack, CurrentStream> {
  using variant::variant;
};
constexpr auto describe(json::As<CurrentItem>) {
  return json::choice<CurrentItem>("CurrentItem", json::adjacent("kind", "data", json::open), "Track", "Stream");
}

struct PlayerCurrent {
  CurrentItem item;
  std::optional<SchedulingReason> scheduling_reason;
  audio_common::TimeOfDay started_time;  // in the device's time zone

  bool operator==(const PlayerCurrent&) const = default;
};
constexpr auto describe(json::As<PlayerCurrent>) {
  return json::record("PlayerCurrent", json::closed, json::flattened(&PlayerCurrent::item),
                      json::member("schedulingReason", &PlayerCurrent::scheduling_reason),
                      json::member("startedTime", &PlayerCurrent::started_time));
}

// Also the whole content of "<player>_state.json", from which the server report reads it.
struct PlayerState {
  PlayerStatus status;
  std::optional<PlayerCurrent> current;

  bool operator==(const PlayerState&) const = default;
};
constexpr auto describe(json::As<PlayerState>) {
  return json::record("PlayerState", json::closed, json::flattened(&PlayerState::status),
                      json::member("current", &PlayerState::current));
}

}  // namespace trackvault::tk_shared
