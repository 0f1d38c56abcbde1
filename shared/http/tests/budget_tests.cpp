#include <boost/asio/local/connect_pair.hpp>
#include <boost/asio/local/stream_protocol.hpp>

#include "audio_common/tests/manual_clock.h"
#include "http/budget.h"
#include "http/serving.h"
#include "support.h"

namespace http::tests {

namespace {

constexpr std::size_t megabyte = std::size_t{1} << 20;

class BudgetTest : public testing::Test {
 protected:
  BudgetTest() { tasks_.spawn(budget_.end_silent_clients()); }
  ~BudgetTest() override { loop_.run(tasks_.stop()); }

  void pass(std::chrono::nanoseconds time) {
    const auto turns = [&]() -> Task<> {
      for (int turn = 0; turn < 50; ++turn) co_await asio::post(loop_.executor(), asio::use_awaitable);
    };
    loop_.run(turns());
    clock_.advance(time);
    loop_.run(turns());
  }

  Loop loop_;
  audio_common::ManualClock clock_{loop_.executor(), {}};
  Budget budget_{loop_.executor(), clock_};
  audio_common::Tasks tasks_{loop_.executor()};
};

}  // namespace

// Texts can't wait, and a client that has lost its connection gets the whole state again.
TEST_F(BudgetTest, WhoIsFurthestBehindMakesRoomForTexts) {
  FakeClient quick(budget_), slow(budget_), slower(budget_);
  const std::string shared(40 * megabyte, 'x');
  std::list<Budget::Held> texts;
  for (FakeClient* client : {&quick, &slow, &slower}) texts.emplace_back(*client, shared.size(), &shared);
  slower.since = clock_.steady();
  pass(100ms);
  slow.since = clock_.steady();
  pass(100ms);
  EXPECT_FALSE(slower.is_closed);  // one text, though there are three readers
  texts.emplace_back(quick, 25 * megabyte);
  EXPECT_TRUE(slower.is_closed);
  EXPECT_FALSE(slow.is_closed || quick.is_closed);
}

TEST_F(BudgetTest, LargeBodiesWaitAndTheSilentGoFirst) {
  FakeClient busy(budget_), silent(budget_), idle(budget_), next(budget_);
  Budget::Held first(busy, 20 * megabyte), second(silent, 20 * megabyte);
  silent.since = idle.since = clock_.steady();
  bool has_room = false;
  const auto wait = [&]() -> Task<> {
    const auto turn = co_await budget_.wait_for_memory();
    has_room = true;
  };
  pass(400ms);
  tasks_.spawn(wait());
  pass(0ms);
  EXPECT_FALSE(has_room || silent.is_closed);
  pass(100ms);
  EXPECT_TRUE(silent.is_closed);
  EXPECT_FALSE(busy.is_closed || idle.is_closed);
  second = {};
  pass(0ms);
  EXPECT_TRUE(has_room);
}

// They would keep others out for as long as they please.
TEST_F(BudgetTest, WhoReadsSlowlyMakesRoomInTheEnd) {
  FakeClient slow(budget_), slower(budget_), next(budget_);
  Budget::Held first(slow, 20 * megabyte), second(slower, 21 * megabyte);
  bool has_room = false;
  const auto wait = [&]() -> Task<> {
    const auto turn = co_await budget_.wait_for_memory();
    has_room = true;
  };
  tasks_.spawn(wait());
  for (int tenth = 0; tenth < 20; ++tenth) {
    EXPECT_FALSE(slow.is_closed || slower.is_closed);
    slow.since = slower.since = clock_.steady();
    pass(100ms);
  }
  EXPECT_TRUE(slower.is_closed && has_room);
  EXPECT_FALSE(slow.is_closed);
}

TEST_F(BudgetTest, AtAPhonesPaceThereIsTimeForOneText) {
  FakeClient quick(budget_), phone(budget_), outdated(budget_), greedy(budget_), next(budget_);
  Budget::Held first(quick, 12 * megabyte), second(phone, 13 * megabyte), third(outdated, 11 * megabyte);
  Budget::Held fourth(greedy, 17 * megabyte);
  outdated.outdated = 10 * megabyte;
  greedy.asked = 17 * megabyte;
  bool has_room = false;
  const auto wait = [&]() -> Task<> {
    const auto turn = co_await budget_.wait_for_memory();
    has_room = true;
  };
  const auto waits_for = [&](int seconds) {
    has_room = false;
    tasks_.spawn(wait());
    for (int second = 0; second < seconds; ++second) {
      EXPECT_FALSE(has_room) << second;
      quick.since = clock_.steady() + 999ms;
      phone.since = outdated.since = greedy.since = clock_.steady() + 5s;
      pass(1s);
    }
    return has_room;
  };
  EXPECT_TRUE(waits_for(2));
  EXPECT_TRUE(outdated.is_closed && greedy.is_closed);
  EXPECT_FALSE(phone.is_closed || quick.is_closed);
  const Budget::Held fifth(next, 12 * megabyte);
  EXPECT_TRUE(waits_for(60));
  EXPECT_TRUE(phone.is_closed);
  EXPECT_FALSE(quick.is_closed);
}

TEST_F(BudgetTest, WhoWaitsForAPlaceSendsTheSilentAway) {
  FakeClient silent(budget_);
  silent.since = clock_.steady();
  for (std::size_t place = 0; place < most_http2_requests; ++place) loop_.run(budget_.take_http2_place());
  pass(3s);
  bool has_place = false;
  const auto wait = [&]() -> Task<> {
    co_await budget_.take_http2_place();
    has_place = true;
  };
  tasks_.spawn(wait());
  pass(2s);
  EXPECT_TRUE(silent.is_closed);
  EXPECT_FALSE(has_place);
  budget_.leave_http2_place();
  pass(0s);
  EXPECT_TRUE(has_place);
}

TEST_F(BudgetTest, BytesThatComeOneByOneAreSilence) {
  Patience patience(clock_);
  const auto start = clock_.steady();
  for (int second = 0; second < 100; ++second) {
    const Waiting waiting(patience);
    EXPECT_EQ(patience.since(), start);
    clock_.advance(1s);
    patience.moved(1);
  }
  clock_.advance(1s);  // the server's own
  const Waiting waiting(patience);
  EXPECT_EQ(patience.since(), start + 1s);
  patience.moved(100'000);
  EXPECT_EQ(patience.since(), clock_.steady());
}

// The system takes more of a text only when a good part of what it has is gone: seconds later, over a bad line.
TEST_F(BudgetTest, WhoReadsSlowlyIsNotSilent) {
  Socket socket(loop_.executor());
  asio::local::stream_protocol::socket client(loop_.executor()), server(loop_.executor());
  asio::local::connect_pair(client, server);
  socket = std::move(server);
  Patience patience(clock_);
  Reader reader(socket, patience);
  WatchedSocket watched{socket, reader};
  const auto write = [&]() -> Task<> {
    const std::string large(10 * megabyte, 'x');
    const Waiting waiting(patience);
    co_await asio::async_write(watched, asio::buffer(large), asio::as_tuple(asio::use_awaitable));
  };
  tasks_.spawn(write());
  pass(0s);
  std::string read(20'000, ' ');
  for (int second = 0; second < 30; ++second) {
    asio::read(client, asio::buffer(read));
    pass(1s);
    reader.look();
    EXPECT_LT(clock_.steady() - patience.since().value(), 5s) << second;
  }
  pass(6s);
  reader.look();
  EXPECT_GE(clock_.steady() - patience.since().value(), 5s);

  // Neither is a web server that has taken much at once for a phone, until that could have got it.
  for (int piece = 0; piece < 150; ++piece) {
    asio::read(client, asio::buffer(read));
    pass(0s);
    reader.look();
  }
  pass(10s);
  EXPECT_GE(patience.since().value(), clock_.steady());
  pass(30s);
  EXPECT_GE(clock_.steady() - patience.since().value(), 5s);
  loop_.run(tasks_.stop());
}

}  // namespace http::tests
