// Requests take megabytes for a moment. The C library keeps them for the next one, which would otherwise get every page
// anew from the system; this gives them back some seconds later.
//
// Owned by the server; loop thread.
#pragma once

#include "audio_common/clock.h"

namespace http {

// For a service that takes much memory before it has a server, which does the same.
void set_up_heap();

class HeapTrim {
 public:
  HeapTrim(const audio_common::asio::any_io_executor& executor, audio_common::Clock& clock)
      : clock_(clock), used_(executor) {}

  void note_use() {  // when its memory is free again
    is_used_ = true;
    used_.notify_one();
  }
  audio_common::Task<> run();  // as long as the server; wakes nothing while nothing is used

 private:
  audio_common::Clock& clock_;
  audio_common::Wakeup used_;
  bool is_used_ = false;
};

}  // namespace http
