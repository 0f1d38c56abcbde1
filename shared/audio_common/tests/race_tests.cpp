#include "audio_common/clock.h"
#include "audio_common/race.h"
#include "audio_common/tests/manual_clock.h"
#include "base/at_end.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

class Race : public testing::Test {
 protected:
  Task<> runner(char name, std::chrono::seconds time, const char* fault = nullptr) {
    const base::AtEnd end([&] { ended_ += name; });
    co_await clock_.sleep(time);
    if (fault) throw std::runtime_error(fault);
  }
  Task<std::size_t> race_of(std::chrono::seconds a, std::chrono::seconds b, const char* fault = nullptr) {
    std::vector<Task<>> runners;
    runners.push_back(runner('a', a));
    runners.push_back(runner('b', b, fault));
    return race(std::move(runners));
  }

  asio::io_context io_;
  ManualClock clock_{io_.get_executor(), {}};
  std::string ended_;
};

TEST_F(Race, EndsWithTheFirstAndStopsTheOthers) {
  const std::function<Task<>()> script = [&]() -> Task<> {
    EXPECT_EQ(co_await race_of(9s, 0s), 1u);
    EXPECT_EQ(co_await race_of(0s, 0s), 0u);
    std::string fault;
    try {
      co_await race_of(9s, 0s, "fell");
    } catch (const std::runtime_error& e) {
      fault = e.what();
    }
    EXPECT_EQ(fault, "fell");
  };
  run(io_, script());
  EXPECT_EQ(ended_, "baabba");
}

TEST_F(Race, IsCancelledAsAWhole) {
  Tasks tasks(io_.get_executor());
  const auto racing = [&]() -> Task<> { co_await race_of(8s, 9s); };
  tasks.spawn(racing());
  io_.poll();
  EXPECT_EQ(ended_, "");
  run(io_, tasks.stop());
  EXPECT_EQ(ended_, "ab");
}

TEST_F(Race, TogetherEndsWithTheLast) {
  std::vector<Task<>> runners;
  runners.push_back(runner('a', 2s));
  runners.push_back(runner('b', 0s));
  Tasks tasks(io_.get_executor());
  tasks.spawn(together(std::move(runners)));
  io_.poll();
  EXPECT_EQ(ended_, "b");
  EXPECT_FALSE(tasks.empty());
  clock_.advance(2s);
  run(io_, tasks.wait());
  EXPECT_EQ(ended_, "ba");
}

}  // namespace
}  // namespace audio_common
