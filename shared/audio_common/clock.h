// Time is passed in: whatever waits or compares clocks takes a Clock, so that no test sleeps.
#pragma once

#include <chrono>
#include <map>
#include <optional>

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

// A clock that a test moves. Sleepers wake in the order of their times, but only when the loop runs
// again: to see what happens in between, advance in steps.
class ManualClock final : public Clock {
 public:
  ManualClock(asio::any_io_executor executor, Wall wall) : executor_(std::move(executor)), wall_(wall) {}
  Steady steady() const override { return steady_; }
  Wall wall() const override { return wall_; }
  Task<> sleep_until(Steady time) override;
  Task<> wait_until(Steady time, Wakeup& wakeup) override;

  void advance(std::chrono::nanoseconds duration);
  void set_wall(Wall wall) { wall_ = wall; }  // the device's time jumps
  // When the next sleeper is due; empty when nobody sleeps.
  std::optional<Steady> next_due() const;

 private:
  asio::any_io_executor executor_;
  std::multimap<Steady, Wakeup*> sleepers_;
  Steady steady_{std::chrono::hours(1)};
  Wall wall_;
};

}  // namespace audio_common
