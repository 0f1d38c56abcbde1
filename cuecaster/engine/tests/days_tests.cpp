// The executor under its ticks: what leaves, and when.
#include "cuecaster/model/tests/shop.h"
#include "fixture.h"

namespace cuecaster::engine {

namespace {

std::string entry(std::string_view activity, std::string_view events) {
  return fmt::format(R"({{"activityIds":["{}"],"defaultIndex":0,"events":{}}})", activity, events);
}
std::string on(std::string_view weekday, std::string entry) {
  return entry.insert(1, fmt::format(R"("ifDate":{{"dayOfTheWeek":{{"equals":"{}"}}}},)", weekday));
}
std::string interval(std::string_view start, std::string_view end, std::string_view more = "") {
  return fmt::format(R"({{"AbsoluteEvents":{{"e":{{"Interval":{{"start":"{}","end":"{}"{}}}}}}}}})", start, end, more);
}
std::string trigger(std::string_view at) {
  return fmt::format(R"({{"AbsoluteEvents":{{"e":{{"Trigger":{{"at":"{}"}}}}}}}})", at);
}
// Relative to the schedule "hours", in hours.
std::string moved(int start, int end) {
  return fmt::format(
      R"({{"RelativeEvents":{{"relativeTo":"hours","transform":{{"Interval":{{
         "start":{{"RelativeTime":{{"offsetSeconds":{}}}}},"end":{{"RelativeTime":{{"offsetSeconds":{}}}}}}}}}}}}})",
      start * 3600, end * 3600);
}

// One schedule of these entries for one player, and opening hours from `open` to `close` that drive nothing.
model::SchedulerConf shop(const std::string& entries, std::string_view open = "08:00",
                          std::string_view close = "20:00") {
  auto configuration = schedules_of(
      fmt::format(R"({{"s":{{{}}},"hours":{{"day":{}}}}})", entries, entry("open", interval(open, close))));
  configuration.schedules["s"].apply_to = {{"trackvault", "player"}};
  configuration.schedules["hours"].enabled = false;
  return configuration;
}

// At every player by the order in which it began there.
std::string in_order(const ServiceStates& states) {
  std::string text;
  for (const auto& [service, instances] : states) {
    for (const auto& [instance, activities] : instances) {
      std::map<std::uint64_t, std::string> sorted;
      for (const auto& [activity, by] : activities) sorted[by.order] = activity + json::compact(by.entry);
      text += service + "/" + instance;
      for (const auto& [order, what] : sorted) text += " " + what;
    }
  }
  return text;
}

}  // namespace

TEST(Days, EverythingLeavesInItsMinute) {
  const struct {
    std::string entries, open, from, until, expected;
  } cases[] = {
      {R"("m":)" + entry("music", interval("09:00", "10:00", R"(,"triggerPeriodSeconds":1800)")), "08:00",
       "2025-03-01T08:00", "2025-03-01T12:00", "09:00 music!, 09:00 music; 09:30 music!; 10:00 silence; "},
      // One interval follows another without a gap.
      {R"("a":)" + entry("a", interval("09:00", "10:00")) + R"(,"b":)" + entry("b", interval("10:00", "11:00")),
       "08:00", "2025-03-01T08:00", "2025-03-01T12:00", "09:00 a; 10:00 b; 11:00 silence; "},
      // The end of one leaves on what another has switched on.
      {R"("a":)" + entry("a", interval("09:00", "11:00")) + R"(,"b":)" + entry("a", interval("10:00", "12:00")),
       "08:00", "2025-03-01T08:00", "2025-03-01T13:00", "09:00 a; 10:00 a; 11:00 a; 12:00 silence; "},
      // Also where it has begun, and ended, within the other.
      {R"("a":)" + entry("a", interval("09:00", "12:00")) + R"(,"b":)" + entry("a", interval("10:00", "11:00")),
       "08:00", "2025-03-01T08:00", "2025-03-01T13:00", "09:00 a; 10:00 a; 11:00 a; 12:00 silence; "},
      // Of two that are on at once the player has to know which began last.
      {R"("a":)" + entry("b", interval("09:00", "12:00")) + R"(,"b":)" + entry("c", interval("08:30", "13:00")) +
           R"(,"c":)" + entry("a", interval("10:00", "11:00")),
       "08:00", "2025-03-01T08:00", "2025-03-01T14:00",
       "08:30 c; 09:00 c+b; 10:00 c+b+a; 11:00 c+b; 12:00 c; 13:00 silence; "},
      // Over midnight, also after a start in the middle of it.
      {R"("m":)" + entry("music", moved(0, 5)), "08:00", "2025-03-01T23:00", "2025-03-02T09:00",
       "00:00 midnight; 01:00 silence; 08:00 music; "},
      {R"("m":)" + entry("music", moved(0, 5)), "08:00", "2025-03-02T00:30", "2025-03-02T03:00", "01:00 silence; "},
      // Days long: Saturday's is still on after a start on Monday.
      {R"("m":)" + on("Sat", entry("music", moved(0, 52))), "08:00", "2025-03-03T12:00", "2025-03-04T12:00",
       "00:00 midnight, 00:00 silence; "},
      // What belongs to tomorrow begins today, also on the day of the start.
      {R"("m":)" + entry("music", moved(-1, -18)), "00:30", "2025-03-01T22:00", "2025-03-03T03:00",
       "23:30 music; 00:00 midnight; 02:00 silence; 23:30 music; 00:00 midnight; 02:00 silence; "},
  };
  for (const auto& [entries, open, from, until, expected] : cases) {
    EXPECT_EQ(Scheduler(from, shop(entries, open)).until(until), expected) << entries;
  }
}

// A player that has just started has to go on with what it played before.
TEST(Days, WhatComesOnByAChangeBeganLast) {
  Scheduler scheduler("2025-03-01T12:00", shop(R"("b":)" + entry("b", interval("09:00", "18:00"))));
  const auto add = [&](const std::string& id, const std::string& added) {
    scheduler.call("set", "configuration/schedules/s/entries/" + id, added);
    return scheduler.sent();
  };
  EXPECT_EQ(add("a", entry("a", interval("08:00", "18:00"))), "b+a; ");
  EXPECT_EQ(add("again", entry("b", interval("13:00", "14:00"))), "b+a; ");  // b is on already
  EXPECT_EQ(scheduler.until("2025-03-01T15:00"), "13:00 b+a; 14:00 b+a; ");
}

TEST(Days, AJumpOfTheClockSendsStatesAndNoTriggers) {
  const auto configuration =
      shop(R"("m":)" + entry("music", interval("09:00", "10:00")) + R"(,"g":)" + entry("gong", trigger("09:05")));
  const struct {
    std::string to, expected;
  } cases[] = {
      {"2025-03-01T09:04", ""},         // with the tick's own minute five: the largest step that is none
      {"2025-03-01T09:05", "music; "},  // the gong is over
      {"2025-03-01T08:58", "silence; "},
      {"2025-03-02T12:00", "silence; "},  // no midnight either
  };
  for (const auto& [to, expected] : cases) {
    Scheduler scheduler("2025-03-01T09:00", configuration);
    scheduler.context().time_source = model::VirtualTime{at(to), 60};
    tick(scheduler.context());
    EXPECT_EQ(scheduler.sent(), to.ends_with("09:04") ? "gong!; " : expected) << to;
  }
}

TEST(Days, AVirtualClockStopsAtTheEndOfTheCalendar) {
  Scheduler scheduler("2025-03-01T09:00",
                      shop(R"("m":)" + entry("m", interval("09:00", "23:59:59", R"(,"triggerPeriodSeconds":1)"))));
  for (const std::int64_t rate : {INT64_MAX, INT64_MIN}) {
    scheduler.context().time_source = model::VirtualTime{at("2025-03-01T09:00"), rate};
    for (int i = 0; i < 3; ++i) tick(scheduler.context());
    EXPECT_EQ(scheduler.sent(), "silence; ");
  }
}

TEST(Days, ADayWithTooManyEventsSpoilsNoOther) {
  // Seven schedules that fire every second are too much; they do so on Sundays.
  auto configuration =
      shop(R"("m":)" + entry("music", moved(0, 5)) + R"(,"g":)" + entry("gong", trigger("00:00")), "08:00", "19:03");
  const auto mad = on("Sun", entry("gong", interval("00:00", "23:59:59", R"(,"triggerPeriodSeconds":1)")));
  for (int i = 0; i < 7; ++i) {
    configuration.schedules[fmt::format("mad{}", i)] = schedules_of(R"({"s":{"e":)" + mad + "}}").schedules["s"];
  }
  constexpr std::string_view ok = R"({"status":"ok"})";
  const struct {
    std::string from, until, expected;
  } cases[] = {
      {"2025-03-01T23:50", "2025-03-02T00:05", "00:00 midnight; 00:03 silence; "},  // Saturday's music
      {"2025-03-02T23:50", "2025-03-03T00:05", "00:00 midnight, 00:00 gong!; "},
      {"2025-03-04T12:00", "2025-03-04T12:01", ""},
  };
  for (const auto& [from, until, expected] : cases) {
    Scheduler scheduler(from, configuration);
    EXPECT_EQ(scheduler.until(until), expected);
    // Also music that lasts for days, for which Tuesday has to look at Sunday.
    EXPECT_EQ(scheduler.call("set", "configuration/schedules/s/entries/long", entry("long", moved(0, 52))), ok)
        << until;
    EXPECT_EQ(scheduler.call("remove", "configuration/schedules/mad0"), ok) << until;
  }

  // Neither a start nor a jump of the clock fails on that day, and the schedules can be removed one by one.
  Scheduler scheduler("2025-03-02T00:01", configuration);
  EXPECT_EQ(scheduler.until("2025-03-02T00:05"), "00:03 silence; ");
  scheduler.context().time_source = model::VirtualTime{at("2025-03-09T00:01"), 60};
  EXPECT_EQ(scheduler.until("2025-03-09T00:05"), "00:02 music; 00:03 silence; ");
  for (const char* schedule : {"mad0", "mad1"})
    EXPECT_EQ(scheduler.call("remove", fmt::format("configuration/schedules/{}", schedule)), ok);
  EXPECT_EQ(scheduler.call("set", "configuration", json::compact(configuration)), "TooManyEvents");
}

// What is on is the same for an executor that ran all year and for one that starts at that moment.
TEST(Days, AYearGoesByThePlanWithAStartAtAnyMoment) {
  using namespace std::chrono_literals;
  auto configuration = model::shop_configuration();
  for (auto& [id, schedule] : configuration.schedules) {
    schedule.apply_to = {{"trackvault", id}};
    for (auto& [entry_id, entry] : schedule.entries) entry.default_index = 0;
  }
  const DateTime first = at("2025-01-01T00:00"), last = at("2026-01-01T00:00");
  std::size_t planned = 0, sent = 0;
  for (DateTime day = first; day < last; day = day + 24h) {
    const auto events = model::ComputeContext(configuration).compute_day_events(day.date).value();
    planned += std::ranges::count(events, model::ComputedEvent::Kind::Trigger, &model::ComputedEvent::kind);
  }

  boost::asio::io_context loop;
  Ipc ipc(loop.get_executor());
  auto running = Executor::rebuild_and_catch_up(first, configuration, Executor::OverfullDay::Refuse).value();
  for (DateTime now = first + 1min; now < last; now = now + 1min) {
    if (running.is_new_day(now)) running.begin_day(now, configuration);
    running.process_due_events(now, ipc);
    while (ipc.queue().try_receive()) ++sent;
    if (now.time.seconds % 97 != 0) continue;
    const auto started = Executor::rebuild_and_catch_up(now, configuration, Executor::OverfullDay::Refuse).value();
    ASSERT_EQ(in_order(started.states()), in_order(running.states())) << text(now);
  }
  EXPECT_EQ(sent, planned);
}

class Music : public testing::Test {
 protected:
  static model::SchedulerConf configuration(std::string_view sources) {
    auto configuration = schedules_of(
        fmt::format(R"({{"music":{{"e":{{"activityIds":{},"defaultIndex":0,"events":{}}}}},"fallback":{{"e":{}}}}})",
                    sources, interval("09:00", "18:00"), entry("spare", interval("08:00", "20:00"))));
    configuration.schedules["music"].apply_to = {{"zuzov-idiz", std::string(model::music_state_id)}};
    configuration.schedules["fallback"].apply_to = {{"trackvault", "fallbackPlayer"}};
    return configuration;
  }
  std::string choose(const std::string& index) {
    const std::string reply = scheduler.call("merge", ongoing_state_path, R"({"activityIndex":)" + index + "}");
    return reply == R"({"status":"ok"})" ? scheduler.sent() : reply;
  }

  Scheduler scheduler{"2025-03-01T08:30", configuration(R"(["a","b","c"])")};
};

TEST_F(Music, TheUserChoosesItsSource) {
  EXPECT_EQ(choose("0"), "NoOngoingInterval");
  // The fallback player steps in when the source has been silent for a while.
  EXPECT_EQ(scheduler.until("2025-03-01T09:05"), "09:00 spare, 09:00 a; ");
  EXPECT_EQ(choose("1"), "spare, b; ");
  EXPECT_EQ(choose("1"), "");
  EXPECT_EQ(choose("3"), "IntegerOutOfRange");
  EXPECT_EQ(choose("-1"), "Other");
  EXPECT_EQ(choose("null"), "spare, silence; ");
  EXPECT_EQ(scheduler.until("2025-03-01T09:10"), "09:06 silence, 09:06 silence; ");
  EXPECT_EQ(choose("2"), "silence, c; ");
  EXPECT_TRUE(!scheduler.context().executor.set_other_source_active(true));
  EXPECT_EQ(scheduler.until("2025-03-01T18:00"), "18:00 silence, 18:00 silence; ");
}

// A lunch break that is shorter than the music's time before and after the opening hours.
TEST_F(Music, OverlappingIntervalsOfOneScheduleGoOn) {
  auto overlapping = configuration(R"(["a","b"])");
  auto& hours = overlapping.schedules["music"].entries.at("e").events;
  hours = from_json<model::EntryEvents>(R"({"AbsoluteEvents":{
      "am":{"Interval":{"start":"09:00","end":"13:00"}},"pm":{"Interval":{"start":"12:00","end":"18:00"}}}})");
  scheduler.call("set", "configuration", json::compact(overlapping));
  scheduler.context().executor.set_other_source_active(true);
  scheduler.until("2025-03-01T09:05");
  EXPECT_EQ(choose("1"), "silence, b; ");
  EXPECT_EQ(scheduler.until("2025-03-01T18:00"),
            "12:00 silence, 12:00 a; 13:00 silence, 13:00 a; 18:00 silence, 18:00 silence; ");
}

TEST_F(Music, AChangeOfTheConfigurationKeepsTheChosenSource) {
  scheduler.until("2025-03-01T09:05");
  choose("1");
  scheduler.context().executor.set_other_source_active(true);
  const struct {
    std::string sources, expected;
  } cases[] = {{R"(["c","b"])", R"("activityIndex":1)"},
               {R"(["a","c"])", R"("activityIndex":0)"},
               {R"(["c"])", R"("activityIndex":0)"}};
  for (const auto& [sources, expected] : cases) {
    const std::string whole = json::compact(configuration(sources));
    EXPECT_EQ(scheduler.call("set", "configuration", whole), R"({"status":"ok"})");
    const std::string state = scheduler.carry_out(GetOngoingState{std::string(model::music_state_id)});
    EXPECT_NE(state.find(expected), std::string::npos) << state;
  }
  // What the players reported still holds: no fallback beside them.
  EXPECT_EQ(scheduler.until("2025-03-01T09:10").find("spare"), std::string::npos);
}

TEST_F(Music, AChangeOfTheConfigurationLeavesTheFallbackOn) {
  scheduler.until("2025-03-01T09:05");
  const std::pair<std::string, std::string> cases[] = {
      {R"(["a","b"])", "spare, a; "}, {R"(["c","a"])", "spare, a; "}, {R"(["c"])", "silence, c; "}};
  for (const auto& [sources, expected] : cases) {
    scheduler.call("set", "configuration", json::compact(configuration(sources)));
    EXPECT_EQ(scheduler.sent(), expected) << sources;
    EXPECT_FALSE(scheduler.context().executor.set_other_source_active(false)) << sources;  // the site reports just then
  }
  EXPECT_EQ(scheduler.until("2025-03-01T09:06"), "09:06 spare, 09:06 c; ");
}

// Neither a change nor a clock that is set gives the source more time, or less.
TEST_F(Music, ASilentSourceHasItsTimeOnce) {
  scheduler.until("2025-03-01T12:00");
  choose("null");
  scheduler.until("2025-03-01T12:01");
  choose("1");
  for (const char* start : {"2025-03-01T11:00", "2025-03-01T14:00"}) {
    scheduler.context().time_source = model::VirtualTime{at(start), 7};
    tick(scheduler.context());
    EXPECT_EQ(scheduler.sent(), "silence, b; ");
    tick(scheduler.context());
    scheduler.call("set", "configuration/dateClassifications/holidays", R"({"any":[]})");
    EXPECT_EQ(scheduler.sent(), "silence, b; ");
  }
  tick(scheduler.context());
  EXPECT_EQ(scheduler.sent(), "spare, b; ");
}

}  // namespace cuecaster::engine
