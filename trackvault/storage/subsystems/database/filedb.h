// The database and its file. "db.json" always holds one whole state of the content; it is rewritten at most
// once a minute, or at once where somebody waits for it (sync). Owned by the store; its coroutines belong to
// the store's serial executor, the file work runs on the blocking pool.
#pragma once

#include <expected>
#include <string>
#include <system_error>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "trackvault/storage/subsystems/database/database.h"

namespace trackvault::storage::subsystems::database {

struct LoadedDB {
  FullDB content;
  bool is_on_disk = false;  // else it is written soon: a backup of the site must find the file
  // The file couldn't be read and still stands in its place: it must be set aside before the first write.
  bool unreadable_in_place = false;
};

// Blocking. A missing file gives a new site's content. An unreadable one does too, but is first set aside
// under another name beside it.
LoadedDB load(const std::string& path);

class FileDB {
 public:
  FileDB(audio_common::asio::any_io_executor executor, std::string path, LoadedDB loaded,
         audio_common::Clock& clock = audio_common::system_clock());

  Database database;

  const std::string& file_path() const { return path_; }

  // Ends when the content as it is at the call is on disk; callers at the same time share one write. After
  // an error the write is tried again by `run`, or by the next call. Nothing may be locked that the answer
  // to a player needs: this waits for the disk.
  audio_common::Task<std::expected<void, std::error_code>> sync() { return sync(database.revision()); }
  // The same for the content as it was at that revision.
  audio_common::Task<std::expected<void, std::error_code>> sync(base::Snapshot wanted);

  // Writes what isn't on disk, every 60 s. Runs until cancelled; the store's end then awaits a last `sync`.
  audio_common::Task<> run();

  // An unreadable file was set aside and is still there. Its tracks are unknown to the database, so no
  // clean-up may delete files that the database doesn't name.
  bool has_set_aside_file() const;

  // The site is deleted: removes the file, what was set aside, and what an interrupted write left. Nothing is written
  // any more.
  audio_common::Task<> delete_files();

 private:
  std::string path_;
  audio_common::Clock& clock_;
  audio_common::Mutex writing_;
  base::Snapshot saved_{};     // the revision that is on disk
  std::size_t text_size_ = 0;  // of what was written last: the next is hardly larger
  bool unreadable_in_place_;
  bool deleted_ = false;
};

}  // namespace trackvault::storage::subsystems::database
