// Tracks: stored once per file, gone with their last tag.
#include <algorithm>
#include <ranges>

#include "trackvault/storage/subsystems/database/changes.h"
#include "trackvault/storage/subsystems/database/database.h"

namespace trackvault::storage::subsystems::database {

using audio_common::resource_id_not_found_error;

namespace {

std::size_t signature_hash(std::string_view signature) { return std::hash<std::string_view>()(signature); }

}  // namespace

void Database::note_signature(const TrackId& id, const Track& track) {
  if (track.signature) by_signature_.emplace(signature_hash(*track.signature), id);
}

std::optional<TrackId> Database::track_with_signature(std::string_view signature) const {
  const auto [begin, end] = by_signature_.equal_range(signature_hash(signature));
  for (const auto& [hash, id] : std::ranges::subrange(begin, end)) {
    if (content_.tracks.at(id)->signature == signature) return id;
  }
  return std::nullopt;
}

AddedTrack Database::add_track(std::optional<TrackId> id, Track track) {
  if (!id && track.signature) id = track_with_signature(*track.signature);
  const bool is_new_id = !id;
  if (!id) id = {audio_common::random_uuid()};
  const std::string id_text = text(id->uuid);

  AddedTrack added{.changes = {}, .created = !content_.tracks.contains(*id), .id = *id};
  auto& stored = content_.tracks[*id];
  if (added.created) {
    note_signature(*id, track);
    stored = share(std::move(track));
    added.changes.push_back(merge_record("tracks", id_text, json::value(*stored)));
    changed();
  } else {
    if (!std::ranges::includes(stored->tags.tags(), track.tags.tags())) {
      changeable(stored).tags.extend(track.tags);
      changed();
    }
    added.changes.push_back(merge_record("tracks", id_text, tags_patch(stored->tags)));
  }

  for (auto& [tracklist_id, tracklist] : content_.tracklists) {
    if (!tracklist->library || !tracklist->tags.intersects(stored->tags)) continue;
    // Nothing can stand for an id that was drawn a moment ago: a large library isn't searched for it.
    const auto stands_for_it = [&](const TracklistRow& row) { return row.track_id == *id; };
    if (!is_new_id && std::ranges::any_of(tracklist->rows, stands_for_it)) continue;
    const TracklistRow row = new_row(*id);
    changeable(tracklist).rows.push_back(row);
    changed();
    added.changes.push_back(rows_change(tracklist_id, InsertRowsParams{.new_rows = {row}, .target = Last()}));
  }
  return added;
}

std::shared_ptr<const Track> Database::track(const TrackId& id) const { return find(content_.tracks, id); }

FileNames Database::track_file_names() const {
  std::vector<std::string_view> names;
  names.reserve(content_.tracks.size());
  for (const auto& [id, track] : content_.tracks) {
    if (track->signature) names.push_back(*track->signature);
  }
  return FileNames(std::move(names));
}

std::map<TrackId, std::optional<std::string>> Database::track_file_names_by_id() const {
  std::map<TrackId, std::optional<std::string>> names;
  for (const auto& [id, track] : content_.tracks) names.emplace_hint(names.end(), id, track->signature);
  return names;
}

std::optional<Changes> Database::mark_track_broken(const TrackId& id) {
  const auto track = content_.tracks.find(id);
  if (track == content_.tracks.end() || track->second->broken) return std::nullopt;
  changeable(track->second).broken = true;
  changed();
  return Changes{{.path = {"broken", text(id.uuid), "db/tracks"}, .kind = SetValue{true}}};
}

DeletedTrack Database::take_track(Tracks::iterator track) {
  DeletedTrack deleted{track->first, track->second->signature};
  if (deleted.signature) {
    const auto [begin, end] = by_signature_.equal_range(signature_hash(*deleted.signature));
    by_signature_.erase(std::ranges::find(begin, end, deleted.id, [](const auto& entry) { return entry.second; }));
  }
  content_.tracks.erase(track);
  return deleted;
}

Result<Deletion> Database::remove_tags(const TagSelection& tags, const std::set<TrackId>& ids) {
  for (const TrackId& id : ids) {
    if (!content_.tracks.contains(id)) return std::unexpected(resource_id_not_found_error(text(id.uuid), "tracks"));
  }
  for (const TrackId& id : ids) changeable(content_.tracks.at(id)).tags.remove(tags);
  changed();

  Deletion result;
  for (auto& [tracklist_id, tracklist] : content_.tracklists) {
    if (!tracklist->tags.intersects(tags)) continue;
    const auto is_lost = [&](const TrackId& id) { return !tracklist->tags.intersects(content_.tracks.at(id)->tags); };
    if (std::ranges::none_of(ids, is_lost)) continue;
    auto rows = take_rows(changeable(tracklist),
                          [&](const TracklistRow& row) { return ids.contains(row.track_id) && is_lost(row.track_id); });
    result.changes.push_back(rows_change(tracklist_id, RemoveRowsParams{std::move(rows)}));
  }

  json::Object kept;
  for (const TrackId& id : ids) {
    const auto track = content_.tracks.find(id);
    if (track->second->tags.empty())
      result.tracks.push_back(take_track(track));
    else
      kept.set(text(id.uuid), tags_patch(track->second->tags));
  }
  if (!kept.empty()) result.changes.push_back(merge_at_root(in_db("tracks", std::move(kept))));
  return result;
}

namespace {

ContentChange availability(json::Object tracks) {
  return merge_at_root(json::Object{{"state", json::Object{{"tracks", std::move(tracks)}}}});
}

}  // namespace

ContentChange Database::set_tracks_available(std::span<const TrackId> ids, TrackStates& states) const {
  TrackStates available;
  for (const TrackId& id : ids) {
    if (content_.tracks.contains(id)) available[id] = states[id] = TrackStatus{.available = true};
  }
  return availability(*json::value(available).object());
}

ContentChange Database::set_all_tracks_unavailable(TrackStates& states) const {
  TrackStates unavailable;
  for (const auto& [id, track] : content_.tracks) {
    states[id] = TrackStatus{.available = false};
    unavailable.emplace_hint(unavailable.end(), id, TrackStatus{.available = false});
  }
  return availability(*json::value(unavailable).object());
}

}  // namespace trackvault::storage::subsystems::database
