// Tells a task what happens to a file of one folder. The watch stands from its construction on, so look at the file
// after that and nothing is missed. Belongs to one task of the loop.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <sys/inotify.h>
#include <system_error>

#include "audio_common/task.h"

namespace audio_common {

class FolderWatch {
 public:
  enum class Seen : std::uint8_t {
    event,
    perhaps_event,  // the kernel has dropped some
    watch_ended,    // the folder is gone, or could not be watched
  };

  // `events`: those of inotify that count, such as IN_DELETE.
  FolderWatch(const asio::any_io_executor& executor, const std::string& folder, std::uint32_t events);
  bool stands() const { return events_.is_open(); }
  // Why it doesn't.
  struct Failure {
    bool has_instance = false;  // it is the folder, not inotify
    std::error_code error;
  };
  const Failure& failure() const { return failure_; }

  // Events that have gathered count as one. `other_file` hears the names of those that are passed over.
  using Listener = std::function<void(std::string_view name)>;
  Task<Seen> next(std::string_view name) { return next(name, nullptr); }
  Task<Seen> next(std::string_view name, Listener other_file);

 private:
  asio::posix::stream_descriptor events_;
  Failure failure_;
};

}  // namespace audio_common
