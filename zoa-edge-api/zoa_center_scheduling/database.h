// The center's schedules and their file. A change is made in memory at once; its caller then awaits the completion,
// so that the file holds it before anybody else is told. Owned by the center scheduling task; loop thread, but for the
// writing itself.
#pragma once

#include <expected>
#include <map>
#include <memory>
#include <string>

#include "zoa-edge-api/zoa_center_scheduling/db.h"
#include "zoa-edge-api/zoa_center_scheduling/schedule_handle.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Ends when the file holds every change that was made before it was asked for. Those who wait at the same time share
// a write. After a failure the changes stay in memory, and the next save writes them.
using SaveCompletion = Task<Result<>>;

class Database {
 public:
  // Blocks. A missing file is an empty store; one that can't be read is left as it is, and the error says why.
  static std::expected<Db, std::string> open(const std::string& path);
  Database(const audio_common::asio::any_io_executor& executor, std::string path, Db db);

  const ScheduleEntry* get_state(const Uuid& id) const;  // null when there is none; valid until the next await
  std::map<Uuid, ScheduleState> get_states() const;
  bool holds_library(const TracklistId& library) const;

  // The error is the reason in words; nothing has changed then.
  using Change = std::expected<SaveCompletion, std::string>;
  Change insert(const Uuid& id, std::shared_ptr<ScheduleHandle> handle);
  Change set_schedule_data(const Uuid& id, ScheduleData data);
  Change set_state(const Uuid& id, ScheduleState state);
  SaveCompletion remove(const Uuid& id);

  // At the start: what an earlier run has left unfinished. Saves in any case, so that a backup finds the file.
  Task<std::map<Uuid, std::optional<ScheduleData>>> mark_incomplete_as_deleting();

  SaveCompletion save();

 private:
  Task<Result<>> write_file(std::uint64_t request);

  const std::string path_;
  Db db_;
  audio_common::Mutex writing_;
  std::uint64_t saves_requested_ = 0;
  std::uint64_t saves_written_ = 0;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
