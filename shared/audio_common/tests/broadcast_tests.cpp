#include "audio_common/broadcast.h"
#include "audio_common/reply.h"
#include "audio_common/tests/manual_clock.h"
#include "audio_common/time_limit.h"
#include "support.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

TEST(Broadcast, AReceiverSeesLaterValuesAndIsToldOnceOfALag) {
  asio::io_context io;
  std::optional<Broadcast<int>> broadcast(std::in_place, io.get_executor(), 2);
  EXPECT_FALSE(broadcast->send(0));
  auto slow = broadcast->subscribe(), quick = broadcast->subscribe();
  for (int value = 1; value <= 4; ++value) {
    EXPECT_TRUE(broadcast->send(value));
    EXPECT_EQ(quick.try_receive(), value);
  }
  EXPECT_EQ(quick.try_receive().error(), NoValue::empty);
  broadcast.reset();
  EXPECT_EQ(slow.try_receive().error(), NoValue::lagged);
  EXPECT_EQ(slow.try_receive(), 3);
  EXPECT_EQ(slow.try_receive(), 4);
  EXPECT_EQ(slow.try_receive().error(), NoValue::closed);
}

TEST(Reply, EachEndSeesThatTheOtherHasGone) {
  asio::io_context io;
  auto unheard = PendingReply<int>(io.get_executor()).sender();
  EXPECT_FALSE(unheard.send(1));

  PendingReply<int> answered(io.get_executor()), dropped(io.get_executor());
  asio::post(io, [reply = answered.sender(), other = dropped.sender()]() mutable { EXPECT_TRUE(reply.send(7)); });
  run(io, [](auto& answered, auto& dropped) -> Task<> {
    const auto answer = co_await answered.wait();
    EXPECT_EQ(answer, 7);
    const auto none = co_await dropped.wait();
    EXPECT_EQ(none, std::nullopt);
  }(answered, dropped));
}

TEST(TimeLimit, KeepsAValueThatComesTogetherWithTheDeadline) {
  asio::io_context io;
  ManualClock clock(io.get_executor(), {});
  Channel<int> channel(io.get_executor(), 1);
  for (const bool sent : {false, true}) {
    asio::steady_timer moment(io, 1ms);
    moment.async_wait([&](auto) {
      clock.advance(1s);
      if (sent) channel.try_send(5);
    });
    run(io, [](Clock& clock, Channel<int>& channel, bool sent) -> Task<> {
      const auto result = co_await before(clock, clock.steady() + 1s, channel.receive());
      EXPECT_EQ(result.has_value() || channel.size() == 1, sent);
    }(clock, channel, sent));
  }
}

}  // namespace
}  // namespace audio_common
