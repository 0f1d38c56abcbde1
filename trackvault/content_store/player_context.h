// Where a player's next item comes from: its queue, a tracklist, a number of tracks that a trigger releases from a
// tracklist, or a web stream. A player has several of these and asks them in turn.
//
// Plain values that belong to the player's entry; they keep only ids and look everything up when they are asked.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "trackvault/storage/track_storage.h"
#include "trackvault/tk_shared/scheduling.h"

namespace trackvault::content_store {

using namespace tk_shared;
using audio_common::Uuid;
using storage::subsystems::database::Database;

struct NextItem {
  std::optional<SchedulingReason> reason;
  std::variant<TracklistRow, WebRadioId> what;
};

// One search through a player's contexts. What they saw explains why nothing was found.
class ItemSearch {
 public:
  ItemSearch(const Database& database, const storage::TrackStorage& storage) : database(database), storage_(storage) {}

  // Whether the track can be played now; its file is then `path`.
  bool take(const TrackId& id);

  const Database& database;
  std::string path;
  std::uint64_t tracklists = 0;
  std::uint64_t rows = 0;

 private:
  void warn(const std::string& text);

  const storage::TrackStorage& storage_;
  bool warned_ = false;  // once for a search: all files of a tracklist may be missing
};

// What the content was changed to: a context follows it, and says whether it keeps the item that it gave last.
struct Content {
  const Database& database;
  std::span<const WebRadioId> changed_streams;  // they have new settings
};

// Announcements: played once, oldest first. Every player has one.
class QueueContext {
 public:
  static constexpr std::size_t capacity = 100;

  // "The Queue" as a named UUID.
  static Uuid id() {
    return {{0x38, 0xec, 0x84, 0x00, 0xe7, 0x25, 0x52, 0x53, 0x89, 0xf1, 0xf3, 0xe6, 0x8b, 0x2c, 0xfb, 0x2a}};
  }

  // False when the oldest item had to go.
  bool append(const TrackId& track, std::optional<SchedulingReason> reason);

  std::optional<NextItem> next_item(ItemSearch& search);
  bool follow(const Content& content);

 private:
  struct QueueItem {
    TrackId track_id;
    std::optional<SchedulingReason> reason;
  };
  std::deque<QueueItem> queue_;
  std::optional<TrackId> last_track_id_;
};

class TracklistContext {
 public:
  TracklistContext(const TracklistId& id, std::optional<SchedulingReason> reason)
      : tracklist_id_(id), reason_(std::move(reason)) {}
  Uuid id() const { return tracklist_id_.uuid; }

  std::optional<NextItem> next_item(ItemSearch& search);
  bool follow(const Content& content) const;

 private:
  const TracklistRow* next_linear(const std::vector<TracklistRow>& rows, ItemSearch& search) const;
  const TracklistRow* next_shuffled(const std::vector<TracklistRow>& rows, ItemSearch& search);

  TracklistId tracklist_id_;
  std::optional<SchedulingReason> reason_;
  std::optional<TracklistRowId> last_row_;
  // The rest of a random order of the rows, and how many rows it was drawn for.
  std::deque<std::uint32_t> shuffled_indices_;
  std::size_t size_at_shuffle_ = 0;
};

// Advertisements: silent until a trigger adds tracks to play.
class TriggerActionContext {
 public:
  TriggerActionContext(const Uuid& trigger_id, std::optional<SchedulingReason> reason)
      : trigger_id_(trigger_id), reason_(std::move(reason)) {}
  const Uuid& id() const { return trigger_id_; }

  void add_tracks(std::uint32_t count);

  std::optional<NextItem> next_item(ItemSearch& search);
  bool follow(const Content& content);

 private:
  Uuid trigger_id_;
  std::optional<SchedulingReason> reason_;
  std::optional<TracklistContext> tracklist_context_;
  std::uint32_t tracks_left_to_play_ = 0;
};

class WebRadioContext {
 public:
  WebRadioContext(const WebRadioId& id, std::optional<SchedulingReason> reason)
      : web_radio_id_(id), reason_(std::move(reason)) {}
  const Uuid& id() const { return web_radio_id_.uuid; }

  std::optional<NextItem> next_item(const ItemSearch& search) const;
  bool follow(const Content& content) const;

 private:
  WebRadioId web_radio_id_;
  std::optional<SchedulingReason> reason_;
};

struct PlayerContext : std::variant<QueueContext, TracklistContext, TriggerActionContext, WebRadioContext> {
  using variant::variant;

  Uuid id() const;  // the queue's own, or that of the activity that the context was made for
  std::optional<NextItem> next_item(ItemSearch& search);
  bool follow(const Content& content);
};

}  // namespace trackvault::content_store
