// Writes files as a ustar archive on a thread of its own and hands it to one consumer piece by piece; the archive is
// never stored. A first walk finds its exact size. The worker fills the next piece while the consumer has the last.
// The consumer may be on any one thread: it asks when it was woken, or waits.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <glib.h>
#include <mutex>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

class Backup {
 public:
  enum class Status {
    Indexing = 3,
    Running = 2,
    Created = 1,
    Finished = 0,  // the last piece has been offered
    ArchiveError = -1,
    FileError = -2,
    Cancelled = -3,
    NoThread = -4,
  };

  struct Offer {
    Status status;
    std::uint64_t size;      // of the whole archive; 0 until the first walk has succeeded
    std::string_view piece;  // empty while there is none; valid until notify_written()

    bool has_failed() const { return status < Status::Finished; }
  };

  // `wake` is called on the worker whenever there is a new piece, and at its end.
  explicit Backup(
      Paths paths, std::function<void()> wake = [] {});
  ~Backup();  // cancels

  bool start();
  Offer offer() const;
  Offer wait_for_offer() const;  // until there is a piece, or none will come
  void notify_written();

 private:
  class Writer;

  void* work();
  bool index();
  bool hand_over(std::string& piece, bool is_last);
  void cancel(Status reason);
  bool goes_on() const;

  const Paths paths_;
  const std::function<void()> wake_;
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  Status status_ = Status::Created;
  std::uint64_t size_ = 0;
  std::string piece_;
  base::Owned<GThread, g_thread_join> thread_;
};

}  // namespace zoa_edge_replicate::files
