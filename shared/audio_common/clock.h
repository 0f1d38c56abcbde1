// Time is passed in: whatever waits or compares clocks takes a Clock, so that no test sleeps.
#pragma once

#include <chrono>

#include "audio_common/task.h"

namespace audio_common {

class Clock {
 public:
  using Steady = std::chrono::steady_clock::time_point;
  using Wall = std::chrono::system_clock::time_point;

  virtual ~Clock() = default;
  virtual Steady steady() const = 0;  // never jumps: for waits and time-outs
  virtual Wall wall() const = 0;      // jumps when the device's time is set
  virtual Task<> sleep_until(Steady time) = 0;
  Task<> sleep(std::chrono::nanoseconds duration) { return sleep_until(steady() + duration); }
  // Ends at the time, or earlier when woken; nobody else may wait on this Wakeup. Steady::max() is never.
  virtual Task<> wait_until(Steady time, Wakeup& wakeup) { return wakeup.wait_until(time); }
};

// The machine's clocks.
Clock& system_clock();

}  // namespace audio_common
