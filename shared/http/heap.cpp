#include "http/heap.h"

#include <malloc.h>

namespace http {

void set_up_heap() {
  // What is larger, as a store's whole state is, goes back at once. To set only one would freeze the other where it is.
  ::mallopt(M_MMAP_THRESHOLD, 4 << 20);
  ::mallopt(M_TRIM_THRESHOLD, 8 << 20);
  // One heap for all threads: what one has freed serves the others, and a thread's own would grow a page at a time.
  ::mallopt(M_ARENA_MAX, 1);
}

audio_common::Task<> HeapTrim::run() {
  for (;;) {
    while (!std::exchange(is_used_, false)) co_await used_.wait();
    // Not only after the last request: a page that asks every second would keep for good what others took.
    co_await clock_.sleep(std::chrono::seconds(3));
    ::malloc_trim(0);
  }
}

}  // namespace http
