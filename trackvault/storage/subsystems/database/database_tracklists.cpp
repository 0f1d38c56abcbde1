// Tracklists, and the tags that tie tracks to them.
#include <algorithm>
#include <ranges>

#include "audio_common/logging.h"
#include "trackvault/storage/subsystems/database/changes.h"
#include "trackvault/storage/subsystems/database/database.h"

namespace trackvault::storage::subsystems::database {

constexpr std::string_view log_target = "trackvault::subsystems::database::filedb";

Result<Changes> Database::create_tracklist(const TracklistId& id, Tracklist tracklist, Rows rows) {
  const std::string own_tag = text(id);
  if (content_.tracklists.contains(id)) return std::unexpected(id_already_in_use_error(own_tag, "tracklists"));

  Changes changes;
  if (!tracklist.library) {
    if (tracklist.tags.empty()) {
      return std::unexpected(invalid_tracklist_tags_error("Tracklist must contain at least one tag."));
    }
    const auto valid = validate_new_rows(content_.tracks, {}, tracklist.rows, tracklist.tags);
    if (!valid) return std::unexpected(valid.error());
  } else if (rows == Rows::from_api) {
    if (!tracklist.rows.empty()) {
      audio_common::log::warn(
          log_target,
          "A library's rows will be auto-filled with all matching tracks. A library should have \"rows\": [] for "
          "now.");
      return std::unexpected(unsupported_parameter_combination_error());
    }
    tracklist.tags.insert(own_tag);
    for (const auto& [track_id, track] : content_.tracks) {
      if (tracklist.tags.intersects(track->tags)) tracklist.rows.push_back(new_row(track_id));
    }
  } else {
    tracklist.tags.insert(own_tag);
    const auto valid = validate_ids(content_.tracks, {}, tracklist.rows);
    if (!valid) return std::unexpected(valid.error());
    json::Object tagged;
    for (const TracklistRow& row : tracklist.rows) {
      auto& track = content_.tracks.at(row.track_id);
      if (track->tags.intersects(tracklist.tags)) continue;
      changeable(track).tags.extend(tracklist.tags);
      tagged.set(text(row.track_id.uuid), tags_patch(track->tags));
    }
    if (!tagged.empty()) changes.push_back(merge_at_root(in_db("tracks", std::move(tagged))));
  }

  changes.push_back(merge_record("tracklists", own_tag, json::value(tracklist)));
  content_.tracklists.emplace(id, share(std::move(tracklist)));
  changed();
  return changes;
}

Deletion Database::delete_tracklist(const TracklistId& id) {
  Deletion result;
  const auto stored = content_.tracklists.find(id);
  if (stored != content_.tracklists.end()) {
    const bool library = stored->second->library;
    content_.tracklists.erase(stored);
    changed();
    if (library) result = forget_tag(text(id));
  }
  result.changes.push_back(delete_record("tracklists", text(id)));
  return result;
}

// A library's own tag goes with it: from every track and tracklist, and with it those that have no other.
Deletion Database::forget_tag(const std::string& tag) {
  Deletion result;
  json::Object changed_tracks;
  for (auto next = content_.tracks.begin(); next != content_.tracks.end();) {
    const auto track = next++;
    if (!track->second->tags.contains(tag)) continue;
    Track& changed_track = changeable(track->second);
    changed_track.tags.remove({tag});
    if (changed_track.tags.empty())
      result.tracks.push_back(take_track(track));
    else
      changed_tracks.set(text(track->first.uuid), tags_patch(changed_track.tags));
  }
  if (!changed_tracks.empty()) result.changes.push_back(merge_at_root(in_db("tracks", std::move(changed_tracks))));

  std::vector<TracklistId> without_tags;
  for (auto& [id, shared] : content_.tracklists) {
    if (!shared->tags.contains(tag)) continue;
    Tracklist& tracklist = changeable(shared);
    tracklist.tags.remove({tag});
    if (tracklist.tags.empty()) {
      without_tags.push_back(id);
      continue;
    }
    auto ids = take_rows(tracklist, [&](const TracklistRow& row) {
      const auto track = content_.tracks.find(row.track_id);
      return track == content_.tracks.end() || !track->second->tags.intersects(tracklist.tags);
    });
    result.changes.push_back(merge_record("tracklists", text(id), tags_patch(tracklist.tags)));
    result.changes.push_back(rows_change(id, RemoveRowsParams{std::move(ids)}));
  }
  for (const TracklistId& id : without_tags) {
    Deletion deletion = delete_tracklist(id);
    std::ranges::move(deletion.changes, std::back_inserter(result.changes));
    std::ranges::move(deletion.tracks, std::back_inserter(result.tracks));
  }
  return result;
}

std::shared_ptr<const Tracklist> Database::tracklist(const TracklistId& id) const {
  return find(content_.tracklists, id);
}

std::optional<TracklistRowEditor> Database::row_editor(const TracklistId& id) {
  const auto stored = content_.tracklists.find(id);
  if (stored == content_.tracklists.end()) return std::nullopt;
  return TracklistRowEditor(changeable(stored->second), content_.tracks, [this] { changed(); });
}

}  // namespace trackvault::storage::subsystems::database
