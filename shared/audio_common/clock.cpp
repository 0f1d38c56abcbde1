#include "audio_common/clock.h"

namespace audio_common {

namespace {

class SystemClock final : public Clock {
 public:
  Steady steady() const override { return std::chrono::steady_clock::now(); }
  Wall wall() const override { return std::chrono::system_clock::now(); }
  Task<> sleep_until(Steady time) override {
    const auto executor = co_await asio::this_coro::executor;
    asio::steady_timer timer(executor, time);
    co_await timer.async_wait(asio::use_awaitable);
  }
};

}  // namespace

Clock& system_clock() {
  static SystemClock clock;
  return clock;
}

Task<> ManualClock::sleep_until(Steady time) {
  Wakeup due(executor_);
  co_await wait_until(time, due);
  if (time > steady_) throw boost::system::system_error(asio::error::operation_aborted);
}

Task<> ManualClock::wait_until(Steady time, Wakeup& wakeup) {
  if (time <= steady_) co_return;
  const auto place = sleepers_.emplace(time, &wakeup);
  co_await wakeup.wait();
  sleepers_.erase(place);
}

void ManualClock::advance(std::chrono::nanoseconds duration) {
  steady_ += duration;
  wall_ += std::chrono::duration_cast<Wall::duration>(duration);
  for (auto sleeper = sleepers_.begin(); sleeper != sleepers_.end() && sleeper->first <= steady_; ++sleeper)
    sleeper->second->notify_all();
}

std::optional<Clock::Steady> ManualClock::next_due() const {
  if (sleepers_.empty() || sleepers_.begin()->first == Steady::max()) return std::nullopt;
  return sleepers_.begin()->first;
}

}  // namespace audio_common
