// A clock that a test moves. Sleepers wake in the order of their times, but only when the loop runs again: to see what
// happens in between, advance in steps.
#pragma once

#include <map>
#include <optional>

#include "audio_common/clock.h"

namespace audio_common {

class ManualClock final : public Clock {
 public:
  ManualClock(asio::any_io_executor executor, Wall wall) : executor_(std::move(executor)), wall_(wall) {}
  Steady steady() const override { return steady_; }
  Wall wall() const override { return wall_; }

  Task<> sleep_until(Steady time) override {
    Wakeup due(executor_);
    co_await wait_until(time, due);
    if (time > steady_) throw boost::system::system_error(asio::error::operation_aborted);
  }
  Task<> wait_until(Steady time, Wakeup& wakeup) override {
    if (time <= steady_) co_return;
    const auto place = sleepers_.emplace(time, &wakeup);
    co_await wakeup.wait();
    sleepers_.erase(place);
  }

  void advance(std::chrono::nanoseconds duration) {
    steady_ += duration;
    wall_ += std::chrono::duration_cast<Wall::duration>(duration);
    for (auto sleeper = sleepers_.begin(); sleeper != sleepers_.end() && sleeper->first <= steady_; ++sleeper)
      sleeper->second->notify_all();
  }
  // When the next sleeper is due; empty when nobody sleeps.
  std::optional<Steady> next_due() const {
    if (sleepers_.empty() || sleepers_.begin()->first == Steady::max()) return std::nullopt;
    return sleepers_.begin()->first;
  }

 private:
  asio::any_io_executor executor_;
  std::multimap<Steady, Wakeup*> sleepers_;
  Steady steady_{std::chrono::hours(1)};
  Wall wall_;
};

}  // namespace audio_common
