// How the database's operations say what they changed. For the sources of this folder.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <string_view>

#include "trackvault/tk_shared/content_change.h"
#include "trackvault/tk_shared/full_db.h"

namespace trackvault::storage::subsystems::database {

using namespace tk_shared;

// An id as it stands in paths and as a key.
inline const std::string& id_text(const std::string& id) { return id; }
inline std::string id_text(const TracklistId& id) { return text(id); }
std::string id_text(const auto& id) { return text(id.uuid); }

// {"db": {"tracks": members}}
inline json::Value in_db(std::string_view collection, json::Object members) {
  return json::Object{{"db", json::Object{{std::string(collection), std::move(members)}}}};
}
inline ContentChange merge_record(std::string_view collection, std::string id, json::Value value) {
  return merge_at_root(in_db(collection, {{std::move(id), std::move(value)}}));
}
inline ContentChange delete_record(std::string_view collection, std::string id) {
  return merge_record(collection, std::move(id), nullptr);
}
inline json::Value tags_patch(const TagSelection& tags) { return json::Object{{"tags", json::value(tags)}}; }

inline ContentChange rows_change(const TracklistId& id, ContentChangeKind kind) {
  return {.path = {text(id), "db/tracklists"}, .kind = std::move(kind)};
}

// Removes the rows and says which.
std::set<TracklistRowId> take_rows(Tracklist& tracklist, const auto& unwanted) {
  std::set<TracklistRowId> ids;
  std::erase_if(tracklist.rows, [&](const TracklistRow& row) {
    if (!unwanted(row)) return false;
    ids.insert(row.id);
    return true;
  });
  return ids;
}

inline TracklistRow new_row(const TrackId& track) { return {.id = {audio_common::random_uuid()}, .track_id = track}; }

template <class Id, class Record>
std::shared_ptr<const Record> find(const Records<Id, Record>& records, const auto& id) {
  const auto found = records.find(id);
  return found == records.end() ? nullptr : found->second;
}

}  // namespace trackvault::storage::subsystems::database
