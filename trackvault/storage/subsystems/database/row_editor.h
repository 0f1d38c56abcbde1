// Changes the rows of one tracklist and says what changed. Holds references: it is used at once and not kept.
#pragma once

#include <expected>
#include <functional>
#include <set>
#include <span>

#include "trackvault/tk_shared/content_change.h"
#include "trackvault/tk_shared/content_error.h"
#include "trackvault/tk_shared/full_db.h"
#include "trackvault/tk_shared/tracklist.h"

namespace trackvault::storage::subsystems::database {

using namespace tk_shared;

class TracklistRowEditor {
 public:
  // `changed` is called after every change.
  TracklistRowEditor(Tracklist& tracklist, const Tracks& tracks, std::function<void()> changed)
      : tracklist_(tracklist), tracks_(tracks), changed_(std::move(changed)) {}

  // One change with an empty path, or the failure; the rows are then as they were.
  std::expected<Changes, ApiError> apply(TracklistInstanceMethod method);

  std::expected<void, ApiError> insert_rows(const InsertRowsParams& params);
  std::expected<void, ApiError> move_rows(const MoveRowsParams& params);
  void remove_rows(const RemoveRowsParams& params);

 private:
  Tracklist& tracklist_;
  const Tracks& tracks_;
  std::function<void()> changed_;
};

// Every new row has an id that neither another one nor the rows already there have, and stands for a stored
// track that shares a tag with the tracklist.
std::expected<void, ApiError> validate_new_rows(const Tracks& tracks, std::span<const TracklistRow> rows_there,
                                                std::span<const TracklistRow> new_rows, const TagSelection& tags);

// Same, without looking at tags.
std::expected<void, ApiError> validate_ids(const Tracks& tracks, std::span<const TracklistRow> rows_there,
                                           std::span<const TracklistRow> new_rows);

}  // namespace trackvault::storage::subsystems::database
