#include <boost/asio/detached.hpp>
#include <thread>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "audio_common/tests/manual_clock.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

TEST(ManualClock, WakesSleepersInTheOrderOfTheirTimes) {
  asio::io_context io;
  ManualClock clock(io.get_executor(), {});
  Tasks tasks(io.get_executor());
  std::string woken;
  const auto sleeper = [&](char name, std::chrono::seconds time) -> Task<> {
    co_await clock.sleep(time);
    woken += name;
  };
  for (const auto& [name, time] : {std::pair('c', 3s), {'a', 1s}, {'b', 2s}, {'d', 9s}})
    tasks.spawn(sleeper(name, time));
  io.poll();
  EXPECT_EQ(clock.next_due(), clock.steady() + 1s);
  clock.advance(5s);
  io.poll();
  EXPECT_EQ(woken, "abc");
  run(io, tasks.stop());
  EXPECT_EQ(woken, "abc");
  EXPECT_EQ(clock.next_due(), std::nullopt);
}

TEST(Mutex, IsGrantedInOrderAndNotToTheCancelled) {
  asio::io_context io;
  Mutex mutex(io.get_executor());
  Tasks tasks(io.get_executor()), cancelled(io.get_executor());
  Wakeup release(io.get_executor());
  std::string order;
  const auto holder = [&](char name) -> Task<> {
    const Mutex::Guard guard = co_await mutex.lock();
    order += name;
    co_await release.wait();
  };
  tasks.spawn(holder('a'));
  tasks.spawn(holder('b'));
  cancelled.spawn(holder('x'));
  tasks.spawn(holder('c'));
  io.poll();
  run(io, cancelled.stop());
  for (int i = 0; i < 3; ++i) {
    io.restart();
    io.poll();
    release.notify_all();
  }
  run(io, tasks.wait());
  EXPECT_EQ(order, "abc");
}

TEST(Inbox, TakesFromForeignThreadsUntilItIsClosed) {
  asio::io_context io;
  const auto inbox = std::make_shared<Inbox<int>>(io.get_executor(), 1'000'000);
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([=] {
      for (int i = 1; i <= 10'000; ++i) inbox->offer(i);
    });
  std::int64_t sum = 0;
  run(io, [](auto inbox, auto& sum) -> Task<> {
    for (int count = 0; count < 40'000; ++count) sum += *co_await inbox->receive();
  }(inbox, sum));
  EXPECT_EQ(sum, 4 * 50'005'000);
  inbox->close();
  EXPECT_EQ(inbox->offer(1), Inbox<int>::Offer::closed);
}

TEST(Inbox, MayOutliveItsLoop) {
  std::shared_ptr<Inbox<int>> inbox;
  {
    asio::io_context io;
    inbox = std::make_shared<Inbox<int>>(io.get_executor(), 1);
    inbox->offer(1);
    inbox->close();
  }
  EXPECT_EQ(inbox->offer(1), Inbox<int>::Offer::closed);
}

TEST(Blocking, ALoopMayEndAtOnceAfterIt) {
  for (int i = 0; i < 200; ++i) {
    asio::io_context io;
    run(io, []() -> Task<> { co_await blocking([] {}); }());
  }
  // Also while the function still uses what the task owns.
  asio::io_context io;
  asio::co_spawn(
      io,
      []() -> Task<> {
        std::string text(1000, 'a');
        co_await blocking([&] {
          std::this_thread::sleep_for(20ms);
          text += 'b';
        });
      },
      asio::detached);
  io.poll();
}

TEST(Blocking, ACancelledCallerWaitsForTheFunction) {
  asio::io_context io;
  Tasks tasks(io.get_executor());
  bool done = false;
  tasks.spawn([](bool& done) -> Task<> {
    co_await blocking([&] {
      std::this_thread::sleep_for(50ms);
      done = true;
    });
  }(done));
  io.poll();
  run(io, tasks.stop());
  EXPECT_TRUE(done);
  run(io, []() -> Task<> { EXPECT_EQ(co_await blocking([] { return 42; }), 42); }());
}

}  // namespace
}  // namespace audio_common
