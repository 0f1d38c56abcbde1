// The waits between attempts at what may come back by itself: 1, 2, 4 ... seconds. One ladder per task at hand.
#pragma once

#include <chrono>

#include "audio_common/clock.h"

namespace http {

class RetryLadder {
 public:
  enum class AtTheTop : std::uint8_t {
    give_up,  // no wait is longer than the longest
    stay,     // the longest wait again and again
  };

  RetryLadder(audio_common::Clock& clock, std::chrono::seconds longest = std::chrono::seconds(64),
              AtTheTop at_the_top = AtTheTop::give_up)
      : clock_(clock), longest_(longest), at_the_top_(at_the_top) {}

  std::chrono::seconds next() const { return next_; }  // for the log line before the wait
  // Waits before the next attempt; false at once when all waits are used up.
  audio_common::Task<bool> wait();
  void reset() { next_ = std::chrono::seconds(1); }

 private:
  audio_common::Clock& clock_;
  std::chrono::seconds longest_;
  AtTheTop at_the_top_;
  std::chrono::seconds next_{1};
};

}  // namespace http
