// The store's content in memory: tracks, tracklists, streams, players, trigger actions and two settings,
// with every operation that reads or changes them. It talks to nothing; FileDB keeps it on disk.
//
// Owned by the store; only the store's serial executor calls it. An operation that fails changes nothing.
// What an operation reports as changes is complete: a client that applies them ends up with the whole state.
//
// Records are handed out shared: one that a caller keeps stays as it was while the database goes on changing.
#pragma once

#include <cstdint>
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/files.h"
#include "trackvault/storage/subsystems/database/file_names.h"
#include "trackvault/storage/subsystems/database/row_editor.h"
#include "trackvault/tk_shared/capabilities.h"
#include "trackvault/tk_shared/content_change.h"
#include "trackvault/tk_shared/content_error.h"
#include "trackvault/tk_shared/full_db.h"

namespace trackvault::storage::subsystems::database {

template <class T>
using Result = std::expected<T, ApiError>;

// A track that is gone from the database; the store removes its file and reports both.
struct DeletedTrack {
  TrackId id;
  std::optional<std::string> signature;

  bool operator==(const DeletedTrack&) const = default;
};

struct AddedTrack {
  Changes changes;
  bool created;  // false: the track was there and has got the new one's tags
  TrackId id;
};

struct Deletion {
  Changes changes;
  std::vector<DeletedTrack> tracks;
};

struct Merged {
  Changes changes;
  std::vector<WebRadioId> streams;  // those that were replaced
};

// Where a tracklist's rows come from: API clients may not fill libraries, the center may.
enum class Rows : std::uint8_t { from_api, trusted };

class Database {
 public:
  explicit Database(FullDB content = FullDB::fresh());

  // --- the whole content
  const FullDB& content() const { return content_; }  // a copy of it is a snapshot, and cheap
  // A copy to be changed freely; it costs the ids, not the records. `take_over` puts it in this one's place.
  Database in_memory_copy() const { return *this; }
  void take_over(Database&& copy);
  // Grows with every change: what is on disk is current when it was written with this number.
  base::Snapshot revision() const { return revision_; }

  // --- tracks
  // Without an id, a track with the same signature counts as the same track. Absent signatures never match.
  AddedTrack add_track(std::optional<TrackId> id, Track track);
  std::shared_ptr<const Track> track(const TrackId& id) const;
  const Tracks& tracks() const { return content_.tracks; }
  std::optional<TrackId> track_with_signature(std::string_view signature) const;
  FileNames track_file_names() const;
  std::map<TrackId, std::optional<std::string>> track_file_names_by_id() const;
  std::optional<Changes> mark_track_broken(const TrackId& id);  // empty: unknown, or marked already
  // A track that loses its last tag is deleted. Clients clear whole libraries this way: all tracks are one change.
  Result<Deletion> remove_tags(const TagSelection& tags, const std::set<TrackId>& ids);

  // Whether the tracks' files are there is no content; the store holds it and passes it in.
  ContentChange set_tracks_available(std::span<const TrackId> ids, TrackStates& states) const;
  ContentChange set_all_tracks_unavailable(TrackStates& states) const;

  // --- tracklists
  Result<Changes> create_tracklist(const TracklistId& id, Tracklist tracklist, Rows rows);
  // Deleting a library takes its tag from all tracks and tracklists, and deletes those left without any.
  Deletion delete_tracklist(const TracklistId& id);
  std::shared_ptr<const Tracklist> tracklist(const TracklistId& id) const;
  // Editors are used at once: they end with the next operation on this database.
  std::optional<TracklistRowEditor> row_editor(const TracklistId& id);

  // --- streams
  Result<Changes> create_stream(const WebRadioId& id, Stream stream);
  Changes delete_stream(const WebRadioId& id);
  std::shared_ptr<const Stream> stream(const WebRadioId& id) const;
  const std::optional<Proxy>& default_proxy() const { return content_.default_proxy; }
  std::vector<WebRadioId> set_default_proxy(std::optional<Proxy> proxy);  // the streams that use it

  // --- players
  const Players& players() const { return content_.players; }
  void insert_player(std::string id, PlayerInstance player);
  Changes delete_player(const std::string& id);  // of its run-time state, too

  // --- trigger actions
  Result<Changes> create_trigger_action(const std::string& id, TriggerAction action);
  Changes delete_trigger_actions(std::string_view comma_separated_ids);
  // Finds an id that is a UUID in any of its text forms.
  std::shared_ptr<const TriggerAction> trigger_action(std::string_view id) const;

  // --- what the scheduler may use
  IdSet player_instances() const;
  IntervalStates interval_states() const;
  IdSet trigger_action_instances() const;

  // --- several records at once: everything is checked before anything changes
  Result<Merged> merge(const json::Value& patch);

  bool allow_api_calls_over_external_mqtt() const { return content_.allow_api_calls_over_external_mqtt; }
  // Another program reads this from the file: the caller has it written at once (FileDB::sync).
  void set_allow_api_calls_over_external_mqtt(bool allow);

 private:
  void changed() { revision_ = base::next_snapshot(); }
  void note_signature(const TrackId& id, const Track& track);
  DeletedTrack take_track(Tracks::iterator track);
  Deletion forget_tag(const std::string& tag);

  FullDB content_;
  base::Snapshot revision_;
  // Finds tracks by signature: the signature's hash to the track. Two tracks may share a file.
  std::unordered_multimap<std::size_t, TrackId> by_signature_;
};

}  // namespace trackvault::storage::subsystems::database
