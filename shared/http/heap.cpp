#include "http/heap.h"

#include <malloc.h>

namespace http {

using namespace std::chrono_literals;

void set_up_heap() {
  // What is larger, as a store's whole state is, goes back at once. To set only one would freeze the other where it is.
  ::mallopt(M_MMAP_THRESHOLD, 4 << 20);
  ::mallopt(M_TRIM_THRESHOLD, 8 << 20);
  // One heap for all threads: what one has freed serves the others, and a thread's own would grow a page at a time.
  ::mallopt(M_ARENA_MAX, 1);
}

audio_common::Task<> HeapTrim::run() {
  for (;;) {
    while (!is_used_) co_await used_.wait();
    // Giving back costs as much as some requests, and so waits for the last one. But a page that asks every second must
    // not keep for good what others took.
    const auto latest = clock_.steady() + 1min;
    while (std::exchange(is_used_, false) && clock_.steady() < latest) co_await clock_.sleep(3s);
    ::malloc_trim(0);
  }
}

}  // namespace http
