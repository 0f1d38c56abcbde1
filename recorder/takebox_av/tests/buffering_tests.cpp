#include <future>
#include <gtest/gtest.h>

#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/tests/support.h"

namespace recorder {
namespace {

using namespace std::chrono_literals;
using NoPacket = PacketBuffer::NoPacket;
using Phase = StopState::Phase;
constexpr std::int64_t roomy = 1 << 30;

void push(PacketBuffer& buffer, PacketShape shape) { buffer.push(packet_of(shape), shape.stream); }

// One a second, with a key frame every `group`.
void push_seconds(PacketBuffer& buffer, int from, int to, int group = 1) {
  for (int time = from; time < to; ++time) push(buffer, {.time = time * second, .key = time % group == 0});
}

// The times in seconds of all that are due now.
std::vector<int> due(PacketBuffer& buffer) {
  std::vector<int> times;
  buffer.wake();
  for (auto packet = buffer.pop(); packet; packet = buffer.pop()) times.push_back((*packet)->dts / second);
  return times;
}

TEST(PacketBuffer, KeepsThePreDurationInWholeGroups) {
  const struct { int pre, group, first_kept; } cases[] = {{2, 1, 14}, {10, 1, 9}, {10, 4, 8}, {2, 8, 16}, {60, 4, 4}};
  for (const auto [pre, group, first_kept] : cases) {
    PacketBuffer buffer(pre * second, roomy, 1, true, nullptr);
    push_seconds(buffer, 1, 20, group);
    EXPECT_EQ(due(buffer).front(), first_kept) << pre << " s in groups of " << group;
  }
}

TEST(PacketBuffer, AfterTheStartOnlyTheByteLimitHolds) {
  PacketBuffer buffer(0, 3000, 1, true, nullptr);
  buffer.starting_recording();
  push_seconds(buffer, 0, 30);
  EXPECT_EQ(buffer.figures().duration_us, 30 * second);
  push_seconds(buffer, 30, 33);
  EXPECT_EQ(due(buffer).front(), 3);
}

TEST(PacketBuffer, TheByteLimitSparesTheLastGroupAndTheEnd) {
  PacketBuffer buffer(0, 150, 1, false, nullptr);
  push_seconds(buffer, 0, 8, 5);
  EXPECT_EQ(due(buffer), (std::vector{5, 6, 7}));
  push_seconds(buffer, 10, 11);
  buffer.push(nullptr, 0);
  buffer.set_max_size(0);
  push_seconds(buffer, 11, 12);
  EXPECT_EQ(buffer.pop().error(), NoPacket::EndOfStream);
}

TEST(PacketBuffer, LinesStreamsUpByTheWallClock) {
  PacketBuffer buffer(0, roomy, 2, false, nullptr);
  push(buffer, {.time = 500 * second, .stream = 1, .wall_clock = 1002 * second});
  for (int time : {0, 1, 3, 5}) push(buffer, {.time = time * second, .wall_clock = (1000 + time) * second});
  push(buffer, {.time = 502 * second, .stream = 1});
  push(buffer, {.stream = 2});  // there is none
  EXPECT_EQ(due(buffer), (std::vector{0, 1, 2, 3, 4}));
}

TEST(PacketBuffer, WaitsForASilentStreamUntilItIsNearlyFullOrPatienceEnds) {
  PacketBuffer buffer(0, roomy, 2, false, nullptr);
  push_seconds(buffer, 0, 6);
  EXPECT_EQ(due(buffer), (std::vector{0, 1}));
  for (int time = 2; time < 6; ++time) EXPECT_EQ(buffer.pop(time == 2 ? 1ms : 1h).value()->dts, time * second);
  EXPECT_EQ(buffer.pop(1h).error(), NoPacket::TimedOut);
}

TEST(PacketBuffer, ALatePacketIsDroppedAndAVeryLateOneEndsTheStream) {
  PacketBuffer buffer(0, roomy, 1, false, nullptr);
  push_seconds(buffer, 100, 101);
  due(buffer);
  push_seconds(buffer, 70, 71);
  EXPECT_TRUE(due(buffer).empty());
  EXPECT_FALSE(buffer.received_eos());
  push_seconds(buffer, 69, 70);
  EXPECT_EQ(buffer.pop().error(), NoPacket::EndOfStream);
}

TEST(MemoryControl, StopsWhenTheMaximumStaysExceeded) {
  MemoryControl::Time now;
  int stops = 0;
  MemoryControl memory(
      {}, 1000, [&] { ++stops; }, [&] { return now; });
  const auto after = [&](auto time, std::int64_t media) {
    now += time;
    EXPECT_TRUE(memory.update_media_size(media, false));
    return stops;
  };
  ASSERT_TRUE(memory.update_buffer_values({.size = 600}));
  after(0s, 401);
  EXPECT_EQ(after(2900ms, 401), 0);
  after(0s, 400);
  after(1s, 401);
  EXPECT_EQ(after(2900ms, 401), 0);
  EXPECT_EQ(after(200ms, 401), 1);
}

TEST(MemoryControl, TellsOfRoomAndOfNeedOnceForEachLimit) {
  std::vector<std::int64_t> told;
  const auto send = [&](const MemoryStatus& status) {
    told.push_back(status.media_size);
    return glib_support::Result<>();
  };
  MemoryControl memory(send, 3'000'000, {});
  for (std::int64_t size : {1, 2, 2'750'000, 2'750'001, 2'900'000, 3}) memory.update_media_size(size, false);
  memory.update_media_size(4, true);
  memory.set_max(1'500'000, 1'000'000);
  for (std::int64_t size : {5, 800'000}) memory.update_media_size(size, false);
  EXPECT_EQ(told, (std::vector<std::int64_t>{1, 2'750'001, 4, 800'000}));
}

TEST(StopState, Transitions) {
  using S = StopState;
  const struct {
    std::vector<void (S::*)()> events;
    Phase phase;
  } cases[] = {
      {{&S::stop_without_post_duration, &S::stop_with_post_duration}, Phase::Now},
      {{&S::stop_with_post_duration, &S::stop_without_post_duration}, Phase::Now},
      {{&S::stop_without_post_duration, &S::abort}, Phase::Aborting},
      {{&S::abort, &S::stop_without_post_duration, &S::streams_ended, &S::start}, Phase::Aborting},
      {{&S::stop_without_post_duration, &S::start}, Phase::Running},
      {{&S::stop_without_post_duration, &S::start, &S::stop_with_post_duration}, Phase::AfterPostDuration},
      {{&S::abort, &S::link_failed}, Phase::Now},
  };
  for (const auto& row : cases) {
    takebox_av_parameters parameters{};
    StopState state(parameters);
    for (auto event : row.events) (state.*event)();
    EXPECT_EQ(state.phase(), row.phase) << "case " << &row - cases;
    EXPECT_EQ(parameters.stop_requested, row.phase != Phase::Running);
  }
}

TEST(StopState, ThePostDurationBeginsBehindWhatIsBuffered) {
  PacketBuffer buffer(0, roomy, 2, false, nullptr);
  push_seconds(buffer, 0, 3);
  takebox_av_parameters parameters{};
  parameters.post_duration_ms = 2000;
  parameters.packet_buffer = &buffer;
  auto waiting = std::async(std::launch::async, [&] { return buffer.pop().error(); });
  StopState state(parameters);
  state.count_down(second);
  state.stop_with_post_duration();
  EXPECT_EQ(waiting.get(), NoPacket::Woken);
  state.count_down(5 * second - 1);
  state.stop_with_post_duration();
  EXPECT_FALSE(state.is_over());
  state.count_down(1);
  EXPECT_TRUE(state.is_over());
}

}  // namespace
}  // namespace recorder
