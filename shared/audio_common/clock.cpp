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
  while (steady_ < time) co_await moved_.wait();
}

void ManualClock::advance(std::chrono::nanoseconds duration) {
  steady_ += duration;
  wall_ += std::chrono::duration_cast<Wall::duration>(duration);
  moved_.notify_all();
}

}  // namespace audio_common
