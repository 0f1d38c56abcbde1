// What the store and its player processes say to each other on the player socket. Plain values.
#pragma once

#include <optional>
#include <string>
#include <variant>

#include "audio_common/content_ids.h"
#include "json/json.h"
#include "trackvault/tk_shared/player_state.h"
#include "trackvault/tk_shared/stream.h"

namespace trackvault::tk_shared {

using audio_common::DizoSourceName;

// Parameters without members: written as null, {"PlayParams": null}.
struct PlayParams {};               // start playing
struct SkipRestOfCurrentParams {};  // go on with the next item
struct StopParams {};               // stop playing
struct GetNextParams {};            // what comes next? Answered by a GetNextReply

// Store to player.
struct ManagerToPlayerRequest : std::variant<PlayParams, SkipRestOfCurrentParams, StopParams> {
  using variant::variant;
};
constexpr auto describe(json::As<PlayParams>) { return json::unit; }
constexpr auto describe(json::As<SkipRestOfCurrentParams>) { return json::unit; }
constexpr auto describe(json::As<StopParams>) { return json::unit; }
constexpr auto describe(json::As<GetNextParams>) { return json::unit; }
constexpr auto describe(json::As<ManagerToPlayerRequest>) {
  return json::choice<ManagerToPlayerRequest>("ManagerToPlayerRequest", json::external, "PlayParams",
                                              "SkipRestOfCurrentParams", "StopParams");
}

// New metadata or a new state of the stream being played, a track that could not be played, the player's new status.
struct TKPlayerEvent : std::variant<Metadata, StreamingStatus, TrackId, PlayerStatus> {
  using variant::variant;
};
constexpr auto describe(json::As<TKPlayerEvent>) {
  return json::choice<TKPlayerEvent>("TKPlayerEvent", json::external, "Metadata", "StreamingStatus", "Broken",
                                     "Status");
}

// Player to store. A player names itself first.
struct PlayerToManagerRequest : std::variant<DizoSourceName, GetNextParams, TKPlayerEvent> {
  using variant::variant;
};
constexpr auto describe(json::As<PlayerToManagerRequest>) {
  return json::choice<PlayerToManagerRequest>("PlayerToManagerRequest", json::external, "DizoSourceName",
                                              "GetNextParams", "TKPlayerEvent");
}

// The store's answer to GetNextParams.
namespace get_next_reply {
// A stream's address in the reply: the same form as any URL, but its failures read differently.
struct Address {
  Url url;

  bool operator==(const Address&) const = default;
};
std::expected<Address, std::string> read_address(std::string_view text);
constexpr auto describe(json::As<Address>) {
  return json::text<Address>("a string representing an URL", &read_address,
                             [](const Address& address) { return address.url.text(); });
}

struct File {
  std::string path;
  TrackId track_id;

  bool operator==(const File&) const = default;
};
constexpr auto describe(json::As<File>) {
  return json::variant_record("GetNextReply::File", json::open, json::member("path", &File::path),
                              json::member("track_id", &File::track_id));
}
struct Stream {
  Address url;
  std::optional<Auth> auth;
  std::optional<Proxy> proxy;

  bool operator==(const Stream&) const = default;
};
constexpr auto describe(json::As<Stream>) {
  return json::variant_record("GetNextReply::Stream", json::open, json::member("url", &Stream::url),
                              json::member("auth", &Stream::auth), json::member("proxy", &Stream::proxy));
}
struct ReportError {
  PlayerErrorClass reason;

  bool operator==(const ReportError&) const = default;
};
constexpr auto describe(json::As<ReportError>) {
  return json::variant_record("GetNextReply::ReportError", json::open, json::member("reason", &ReportError::reason));
}
}  // namespace get_next_reply

struct GetNextReply : std::variant<get_next_reply::File, get_next_reply::Stream, get_next_reply::ReportError> {
  using variant::variant;
};
constexpr auto describe(json::As<GetNextReply>) {
  return json::choice<GetNextReply>("GetNextReply", json::external, "File", "Stream", "ReportError");
}

// The audio routing service's answer when a player registers its source.
namespace mix_desk {
struct Success {
  std::string sink_alsa_device;
};
constexpr auto describe(json::As<Success>) {
  return json::variant_record("Reply::Success", json::open, json::member("SinkAlsaDevice", &Success::sink_alsa_device));
}
struct Error {
  std::string error;
};
constexpr auto describe(json::As<Error>) {
  return json::variant_record("Reply::Error", json::open, json::member("error", &Error::error));
}
struct Reply : std::variant<Success, Error> {
  using variant::variant;
};
constexpr auto describe(json::As<Reply>) { return json::choice<Reply>("Reply", json::untagged, "Success", "Error"); }
}  // namespace mix_desk

}  // namespace trackvault::tk_shared
