// Unpacks a tar archive on a thread of its own while it still arrives; only what the permission table allows is
// written. Chunks are collected, so that the threads meet once for each `largest_hand_over` bytes.
// Belongs to the main loop, on which its callbacks run; `done` may destroy it.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "glib_support/worker.h"
#include "zoa-edge-replicate/files/archives.h"
#include "zoa-edge-replicate/files/placement.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

class Restore {
 public:
  enum class Status {
    Running = 2,
    Created = 1,
    Finished = 0,
    ArchiveError = -1,  // also one that is cut short, or lacks a file of an import
    WriteError = -2,
    Cancelled = -3,
    DeleteError = -4,
    PermissionError = -5,
    ForbiddenPath = -6,
  };

  enum class Kind {
    Import,      // must bring all of a site's files, but no site settings
    FromLeader,  // with the site settings
  };

  // `has_room`: chunks are welcome again. `done`: the worker has ended, however that came about.
  Restore(Kind kind, std::function<void()> has_room, std::function<void()> done);
  ~Restore();  // cancels and waits; `done` isn't called

  bool start();
  // Takes a copy. False: no more until `has_room` or `done`. Once the restore has ended, chunks are ignored.
  bool process_chunk(std::string_view chunk);
  void end_of_data();
  void cancel(Status reason = Status::Cancelled);  // the first failure wins

  Status status() const;
  bool has_failed() const { return status() < Status::Finished; }
  bool is_done() const { return is_done_; }

 private:
  void work();
  Status read_archive();
  Status restore_entry(archive* reader, archive_entry* entry);
  Status restore_directory(const std::string& path);
  Status check_required_files() const;
  Status status_after(const Placed& placed, std::string_view action, const std::string& path);
  la_ssize_t next_data(const void** data);
  bool take_what_is_collected();

  const Kind kind_;
  const PermissionTable table_;
  const std::function<void()> has_room_, done_;
  bool is_done_ = false;

  mutable std::mutex mutex_;
  std::condition_variable changed_;
  Status status_ = Status::Created;
  std::string collected_;
  bool is_full_ = false;
  bool is_at_end_ = false;

  // The worker's own.
  std::string being_read_;
  std::string_view unread_;                      // the end of it
  std::optional<std::size_t> room_for_headers_;  // while the reader is at them
  std::set<std::string> missing_;
  glib_support::Source report_of_room_;

  glib_support::Worker worker_;
};

}  // namespace zoa_edge_replicate::files
