// The connection to the audio daemon's media socket. It waits in short steps, and asks between them whether to go on:
// a reader's record has no call that could wake it. One thread at a time may call.
#pragma once

#include <cstddef>
#include <functional>
#include <string_view>

#include "base/file_descriptor.h"
#include "recorder/readers/kfp_reader/error.h"

namespace recorder::kfp {

class DaemonSocket {
 public:
  using GiveUp = std::function<bool()>;

  static Result<DaemonSocket> connect(const char* path, GiveUp give_up);
  void wait_until(GiveUp give_up) { give_up_ = std::move(give_up); }

  Result<> send(std::string_view bytes);
  Result<> receive_all(void* buffer, std::size_t count, int flags = 0);

 private:
  Result<> may_retry() const;  // after a call that failed

  base::FileDescriptor socket_;
  GiveUp give_up_;
};

}  // namespace recorder::kfp
