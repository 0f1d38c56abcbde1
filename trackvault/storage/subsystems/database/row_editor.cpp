#include "trackvault/storage/subsystems/database/row_editor.h"

#include <algorithm>
#include <vector>

namespace trackvault::storage::subsystems::database {

namespace {

using Rows = std::vector<TracklistRow>;

std::expected<std::size_t, ApiError> row_insert_index(const Rows& rows, const Target& target) {
  if (std::holds_alternative<First>(target)) return 0;
  if (std::holds_alternative<Last>(target)) return rows.size();
  const auto& after = std::get<TracklistRowId>(target);
  const auto row = std::ranges::find(rows, after, &TracklistRow::id);
  if (row != rows.end()) return row - rows.begin() + 1;
  const std::string id = text(after.uuid);
  return std::unexpected(audio_common::resource_id_not_found_error(id, fmt::format("tracklists/{}/rows", id)));
}

std::expected<void, ApiError> validate(const Tracks& tracks, std::span<const TracklistRow> rows_there,
                                       std::span<const TracklistRow> new_rows, const TagSelection* tags) {
  // The new rows are few, the ones already there may be thousands: only the ids of the new ones are sorted.
  std::vector<TracklistRowId> ids;
  for (const TracklistRow& row : new_rows) ids.push_back(row.id);
  std::ranges::sort(ids);
  std::vector<bool> used(ids.size());
  const auto place = [&](const TracklistRow& row) { return std::ranges::lower_bound(ids, row.id) - ids.begin(); };
  for (const TracklistRow& row : rows_there) {
    const auto at = place(row);
    if (at < std::ssize(ids) && ids[at] == row.id) used[at] = true;
  }
  for (const TracklistRow& row : new_rows) {
    const auto at = place(row);
    if (used[at]) return std::unexpected(id_already_in_use_error(text(row.id.uuid), "tracklist row"));
    used[at] = true;
    const auto track = tracks.find(row.track_id);
    if (track == tracks.end()) {
      return std::unexpected(audio_common::resource_id_not_found_error(text(row.track_id.uuid), "tracks"));
    }
    if (tags && !tags->intersects(track->second->tags)) {
      return std::unexpected(incompatible_tags_error(*tags, track->second->tags));
    }
  }
  return {};
}

}  // namespace

std::expected<void, ApiError> validate_new_rows(const Tracks& tracks, std::span<const TracklistRow> rows_there,
                                                std::span<const TracklistRow> new_rows, const TagSelection& tags) {
  return validate(tracks, rows_there, new_rows, &tags);
}

std::expected<void, ApiError> validate_ids(const Tracks& tracks, std::span<const TracklistRow> rows_there,
                                           std::span<const TracklistRow> new_rows) {
  return validate(tracks, rows_there, new_rows, nullptr);
}

std::expected<void, ApiError> TracklistRowEditor::insert_rows(const InsertRowsParams& params) {
  Rows& rows = tracklist_.rows;
  const auto index = row_insert_index(rows, params.target);
  if (!index) return std::unexpected(index.error());
  if (auto valid = validate_new_rows(tracks_, rows, params.new_rows, tracklist_.tags); !valid) return valid;
  rows.insert(rows.begin() + *index, params.new_rows.begin(), params.new_rows.end());
  changed_();
  return {};
}

std::expected<void, ApiError> TracklistRowEditor::move_rows(const MoveRowsParams& params) {
  // The target is looked for among the rows that stay: a row can't go behind one that moves with it.
  Rows moved, rest;
  rest.reserve(tracklist_.rows.size());
  for (const TracklistRow& row : tracklist_.rows) (params.ids.contains(row.id) ? moved : rest).push_back(row);
  const auto index = row_insert_index(rest, params.target);
  if (!index) return std::unexpected(index.error());
  rest.insert(rest.begin() + *index, moved.begin(), moved.end());
  tracklist_.rows = std::move(rest);
  changed_();
  return {};
}

void TracklistRowEditor::remove_rows(const RemoveRowsParams& params) {
  std::erase_if(tracklist_.rows, [&](const TracklistRow& row) { return params.ids.contains(row.id); });
  changed_();
}

std::expected<Changes, ApiError> TracklistRowEditor::apply(TracklistInstanceMethod method) {
  std::expected<void, ApiError> done;
  if (const auto* insert = std::get_if<InsertRowsParams>(&method))
    done = insert_rows(*insert);
  else if (const auto* move = std::get_if<MoveRowsParams>(&method))
    done = move_rows(*move);
  else
    remove_rows(std::get<RemoveRowsParams>(method));
  if (!done) return std::unexpected(std::move(done.error()));
  return Changes{
      {.path = {},
       .kind = std::visit([](auto&& params) { return ContentChangeKind(std::move(params)); }, std::move(method))}};
}

}  // namespace trackvault::storage::subsystems::database
