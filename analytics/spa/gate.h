// Keeps `process` out while a plug-in builds or releases what it reads. The audio thread never waits and calls no
// system: it skips its buffer. The control thread waits for it to leave, which takes one buffer's work at most.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <thread>

namespace analytics::spa {

class Gate {
 public:
  // The audio thread.
  void pass(auto&& work) {
    if (!(word_.fetch_add(visitor) & closed)) work();
    word_.fetch_sub(visitor);
  }

  // The control thread.
  void close() {
    word_.fetch_or(closed);
    while (word_.load() != closed) std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  void open() { word_.fetch_and(~closed); }

 private:
  static constexpr std::uint32_t closed = 1, visitor = 2;
  std::atomic<std::uint32_t> word_ = 0;
};

}  // namespace analytics::spa
