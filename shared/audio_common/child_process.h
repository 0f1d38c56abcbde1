// Another program, started without a shell, whose standard output is read. Owned by one task of the loop.
#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>
#include <expected>
#include <string>
#include <system_error>
#include <vector>

#include "audio_common/task.h"

namespace audio_common {

class ChildProcess {
 public:
  // The first word is the program; one without a slash is looked for in PATH.
  static std::expected<std::unique_ptr<ChildProcess>, std::error_code> start(const asio::any_io_executor& executor,
                                                                             std::vector<std::string> words);
  ~ChildProcess();  // ends the program if it still runs

  // Without its line end; empty when the output has ended. A cancelled wait loses nothing.
  Task<std::optional<std::string>> next_line();
  // The rest of a short output, once the program has ended. Its exit status isn't told.
  Task<std::expected<std::string, std::error_code>> output();

 private:
  ChildProcess(pid_t pid, asio::posix::stream_descriptor output) : pid_(pid), output_(std::move(output)) {}
  Task<bool> read_more();

  pid_t pid_;  // 0 once it is reaped
  asio::posix::stream_descriptor output_;
  std::string unread_;
};

}  // namespace audio_common
