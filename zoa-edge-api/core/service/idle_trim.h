// Reading a large site takes megabytes for a moment, and the C library keeps them for the next time. That is right
// while requests follow each other; once they have stopped, this gives the memory back. Owned by the service, on the
// loop's thread.
#pragma once

#include <malloc.h>

#include "audio_common/clock.h"

namespace zoa_edge_api {

class IdleTrim {
 public:
  IdleTrim(audio_common::asio::any_io_executor executor, audio_common::Clock& clock)
      : clock_(clock), woken_(std::move(executor)) {}

  void note_use() {
    is_used_ = true;
    woken_.notify_one();
  }

  // Until it is cancelled; wakes nothing while nothing is used.
  audio_common::Task<> run() {
    for (;;) {
      while (!is_used_) co_await woken_.wait();
      while (std::exchange(is_used_, false)) co_await clock_.sleep(quiet);
      ::malloc_trim(0);
    }
  }

 private:
  static constexpr std::chrono::seconds quiet{3};

  audio_common::Clock& clock_;
  audio_common::Wakeup woken_;
  bool is_used_ = false;
};

}  // namespace zoa_edge_api
