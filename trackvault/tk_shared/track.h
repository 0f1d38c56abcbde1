// A track: one audio file of the store, and what is known about it. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/content_ids.h"
#include "audio_common/url.h"
#include "json/json.h"
#include "trackvault/tk_shared/tags.h"

namespace trackvault::tk_shared {

using audio_common::TrackId;
using audio_common::Url;

// Also what a player reports about a web stream.
struct Metadata {
  std::optional<std::string> title, artist, album;

  bool operator==(const Metadata&) const = default;
};
constexpr auto describe(json::As<Metadata>) {
  return json::record("Metadata", json::open, json::member("title", &Metadata::title),
                      json::member("artist", &Metadata::artist), json::member("album", &Metadata::album));
}

// "Band - Song" in the title becomes artist and title, when there is no artist yet.
void split_artist_from_title(Metadata& metadata);

struct HttpSource {
  Url url;

  bool operator==(const HttpSource&) const = default;
};
constexpr auto describe(json::As<HttpSource>) {
  return json::record("HttpSource", json::open, json::member("url", &HttpSource::url));
}

// Where a file is fetched from.
struct RemoteSource : std::variant<HttpSource> {
  using variant::variant;
};
constexpr auto describe(json::As<RemoteSource>) {
  return json::choice<RemoteSource>("RemoteSource", json::internal("type"), "http");
}

struct Track {
  std::string filename;  // as given when the track was added; never a path
  TagSelection tags;
  std::optional<RemoteSource> remote_source;
  std::optional<std::string> signature;  // names the stored file; absent: there is none
  std::optional<std::uint64_t> size_bytes;
  Metadata metadata;
  std::uint64_t duration = 0;  // nanoseconds from file indexing, milliseconds in the center's content
  json::Value client_data = json::Object();
  bool available = false;  // accepted from clients; what holds is the store's TrackStatus
  bool broken = false;     // a player could not play it

  bool operator==(const Track&) const = default;
};
constexpr auto describe(json::As<Track>) {
  return json::record(
      "Track", json::closed, json::member("filename", &Track::filename), json::member("tags", &Track::tags),
      json::member("remoteSource", &Track::remote_source, json::omitted), json::member("signature", &Track::signature),
      json::member("sizeBytes", &Track::size_bytes), json::flattened(&Track::metadata),
      json::member("duration", &Track::duration), json::member("clientData", &Track::client_data, json::defaulted),
      json::member("available", &Track::available, json::unwritten),
      json::member("broken", &Track::broken, json::defaulted));
}

struct TrackStatus {
  bool available;

  bool operator==(const TrackStatus&) const = default;
};
constexpr auto describe(json::As<TrackStatus>) {
  return json::record("TrackStatus", json::open, json::member("available", &TrackStatus::available));
}
// The run-time state of all tracks: whether their files are there now.
using TrackStates = std::map<TrackId, TrackStatus>;

}  // namespace trackvault::tk_shared
