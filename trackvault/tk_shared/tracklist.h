// A tracklist: an ordered list of rows, each standing for one track, and what changes its rows. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/content_ids.h"
#include "json/json.h"
#include "trackvault/tk_shared/tags.h"

namespace trackvault::tk_shared {

using audio_common::TrackId;
using audio_common::TracklistId;
using audio_common::TracklistRowId;

// Several rows may stand for the same track. A row that is read without an id gets a fresh one.
struct TracklistRow {
  TracklistRowId id{audio_common::random_uuid()};
  TrackId track_id;

  bool operator==(const TracklistRow&) const = default;
};
constexpr auto describe(json::As<TracklistRow>) {
  return json::record("TracklistRow", json::closed, json::member("id", &TracklistRow::id, json::defaulted),
                      json::member("trackId", &TracklistRow::track_id));
}

enum class TracklistOrder : std::uint8_t { Linear, Shuffle };
constexpr auto describe(json::As<TracklistOrder>) { return json::names("TracklistOrder", "Linear", "Shuffle"); }

struct Tracklist {
  TagSelection tags;
  bool library = false;  // a library's rows are all tracks that share a tag with it
  json::Value client_data = json::Object();
  std::vector<TracklistRow> rows;
  TracklistOrder default_order = TracklistOrder::Linear;
  std::optional<std::string> owner;
  std::optional<std::string> nice_name;

  bool operator==(const Tracklist&) const = default;
};
constexpr auto describe(json::As<Tracklist>) {
  return json::record("Tracklist", json::closed, json::member("tags", &Tracklist::tags),
                      json::member("library", &Tracklist::library),
                      json::member("clientData", &Tracklist::client_data, json::defaulted),
                      json::member("rows", &Tracklist::rows), json::member("defaultOrder", &Tracklist::default_order),
                      json::member("owner", &Tracklist::owner), json::member("niceName", &Tracklist::nice_name));
}

// Where rows go: Target(First()), Target(Last()), Target(row_id) for the place behind that row.
struct First {
  bool operator==(const First&) const = default;
};
struct Last {
  bool operator==(const Last&) const = default;
};
struct Target : std::variant<First, Last, TracklistRowId> {
  using variant::variant;
};
constexpr auto describe(json::As<Target>) {
  return json::choice<Target>("Target", json::adjacent("kind", "data"), "First", "Last", "AfterRowId");
}

struct InsertRowsParams {
  std::vector<TracklistRow> new_rows;
  Target target;

  bool operator==(const InsertRowsParams&) const = default;
};
constexpr auto describe(json::As<InsertRowsParams>) {
  return json::record("InsertRowsParams", json::closed, json::member("newRows", &InsertRowsParams::new_rows),
                      json::member("target", &InsertRowsParams::target));
}

struct MoveRowsParams {
  std::set<TracklistRowId> ids;
  Target target;

  bool operator==(const MoveRowsParams&) const = default;
};
constexpr auto describe(json::As<MoveRowsParams>) {
  return json::record("MoveRowsParams", json::closed, json::member("ids", &MoveRowsParams::ids),
                      json::member("target", &MoveRowsParams::target));
}

struct RemoveRowsParams {
  std::set<TracklistRowId> ids;

  bool operator==(const RemoveRowsParams&) const = default;
};
constexpr auto describe(json::As<RemoveRowsParams>) {
  return json::record("RemoveRowsParams", json::closed, json::member("ids", &RemoveRowsParams::ids));
}

// The row methods of one tracklist, as an API call names them and its subscribers see them.
struct TracklistInstanceMethod : std::variant<InsertRowsParams, MoveRowsParams, RemoveRowsParams> {
  using variant::variant;
};
constexpr auto describe(json::As<TracklistInstanceMethod>) {
  return json::choice<TracklistInstanceMethod>("TracklistInstanceMethod", json::adjacent("method", "params"),
                                               "insertRows", "moveRows", "removeRows");
}

struct CreateTracklistParams {
  TracklistId id{audio_common::random_uuid()};
  Tracklist data;
};
constexpr auto describe(json::As<CreateTracklistParams>) {
  return json::record("CreateTracklistParams", json::closed,
                      json::member("id", &CreateTracklistParams::id, json::defaulted),
                      json::member("data", &CreateTracklistParams::data));
}

// Takes tags from tracks; a track that loses its last tag is deleted.
struct RemoveTagsParams {
  std::set<TrackId> track_ids;
  TagSelection tags;
};
constexpr auto describe(json::As<RemoveTagsParams>) {
  return json::record("RemoveTagsParams", json::closed, json::member("trackIds", &RemoveTagsParams::track_ids),
                      json::member("tags", &RemoveTagsParams::tags));
}

}  // namespace trackvault::tk_shared
