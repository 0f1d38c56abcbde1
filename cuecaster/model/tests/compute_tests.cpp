#include "cuecaster/model/compute.h"
#include "fixture.h"

namespace cuecaster::model {

namespace {

using namespace std::chrono_literals;
const Date day = 2025y / 3 / 1;  // a Saturday

// Gives the words in turn, then zeros.
RandomWords words(std::vector<std::uint32_t> list) {
  return [list = std::move(list), at = std::size_t{0}]() mutable { return at < list.size() ? list[at++] : 0; };
}

std::string absolute(std::string_view events, std::string_view ids = R"(["a","b"])", std::string_view index = "1") {
  return fmt::format(R"({{"activityIds":{},"defaultIndex":{},"events":{{"AbsoluteEvents":{}}}}})", ids, index, events);
}
std::string relative(std::string_view to, std::string_view transform, std::string_view ids = R"(["r"])") {
  return fmt::format(
      R"({{"activityIds":{},"defaultIndex":0,"events":{{"RelativeEvents":{{"relativeTo":"{}","transform":{}}}}}}})",
      ids, to, transform);
}

std::string day_of(const SchedulerConf& configuration, RandomWords random = words({})) {
  auto events = ComputeContext(configuration, std::move(random)).compute_day_events(day);
  if (!events) return events.error().reason;
  std::string lines = take(*events, day - std::chrono::days(1));
  if (!lines.empty()) lines += " / ";
  lines += take(*events, day);
  if (!events->empty()) lines += " / " + take(*events, day + std::chrono::days(1));
  return lines;
}

}  // namespace

TEST(DayEvents, IntervalsBecomeStartsEndsAndTriggers) {
  const std::string hour = R"("start":"10:00","end":"11:00")";
  const struct {
    std::string entry, expected;
  } cases[] = {
      {absolute(R"({"e":{"Interval":{)" + hour + R"(,"triggerPeriodSeconds":1800}}})"),
       "10:00 a on, 10:00 b, 10:30 b, 11:00 a off"},
      {absolute(R"({"e":{"Interval":{)" + hour + R"(,"triggerPeriodSeconds":1800}}})", R"(["a","b"])", "2"),
       "10:00 a on, 11:00 a off"},
      {absolute(R"({"e":{"Interval":{)" + hour + R"(,"triggerPeriodSeconds":1800}}})", R"(["a","b"])", "null"),
       "10:00 a on, 11:00 a off"},
      {absolute(R"({"e":{"Trigger":{"at":"12:00"}},"f":{"Trigger":{"at":"09:00"}}})"), "09:00 b, 12:00 b"},
      {absolute(R"({"e":{"Trigger":{"at":"12:00"}}})", R"(["a"])", "1"), ""},
      {absolute(R"({"e":{"Trigger":{"at":"12:00"}}})", "null", "0"), ""},
      // It would never end.
      {absolute(R"({"e":{"Interval":{"start":"10:00","end":"10:00","triggerPeriodSeconds":1}}})"), ""},
      {absolute(R"({"e":{"Interval":{"start":"10:00","end":"09:00"}}})"), ""},
      // Only a file written by hand can hold this.
      {absolute(R"({"e":{"Interval":{)" + hour + R"(,"triggerPeriodSeconds":0}}})"), "TooManyEvents"},
  };
  for (const auto& [entry, expected] : cases) {
    EXPECT_EQ(day_of(schedules_of(R"({"s":{"0":)" + entry + "}}")), expected) << entry;
  }
}

TEST(DayEvents, DelaysShiftTriggersWithinTheInterval) {
  const SchedulerConf configuration = schedules_of(
      R"({"s":{"0":)" +
      absolute(
          R"({"e":{"Interval":{"start":"10:00","end":"12:00","triggerPeriodSeconds":3600,"triggerDelaySeconds":3600}}})") +
      "}}");
  // Half of the bound; then the step at 11:00 draws a delay of its own, and the one at 12:00 is dropped.
  EXPECT_EQ(day_of(configuration, words({0x80000000, 0xC0000000})), "10:00 a on, 10:30 b, 11:45 b, 12:00 a off");
  EXPECT_EQ(day_of(configuration, words({0xFFFFFFFF, 0, 0xFFFFFFFF})), "10:00 a on, 10:59 b, 11:00 b, 12:00 a off");
}

TEST(DayEvents, RelativeEventsFollowTheirReference) {
  const std::string open = R"("hours":{"0":{"events":{"AbsoluteEvents":{"o":{"Interval":{"start":"00:30","end":"20:00",
      "triggerPeriodSeconds":36000}}}}}},)";
  const struct {
    std::string transform, expected;
  } cases[] = {
      {"null", "00:30 r on, 00:30 r, 10:30 r, 20:00 r off"},
      {R"({"Interval":{}})", "00:30 r on, 20:00 r off"},
      {R"({"Interval":{"start":{"AbsoluteTime":{"time":"08:00"}}}})", "08:00 r on, 20:00 r off"},
      // Both times start from the event as it was.
      {R"({"Interval":{"start":{"RelativeTime":{"from":"End"}},"end":{"RelativeTime":{"offsetSeconds":18000}}}})",
       "20:00 r on / 01:00 r off"},
      {R"({"Interval":{"end":{"RelativeTime":{"from":"Start","offsetSeconds":60}}}})", "00:30 r on, 00:31 r off"},
      {R"({"Trigger":{}})", "00:30 r"},
      {R"({"Trigger":{"at":{"RelativeTime":{"offsetSeconds":-3600}}}})", "23:30 r / "},
      {R"({"Trigger":{"at":{"RelativeTime":{"from":"End","offsetSeconds":-600}}}})", "19:50 r"},
      // 68 years, every second.
      {R"({"Interval":{"end":{"RelativeTime":{"offsetSeconds":2147483647}},"triggerPeriodSeconds":1}})",
       "TooManyEvents"},
  };
  for (const auto& [transform, expected] : cases) {
    EXPECT_EQ(day_of(schedules_of("{" + open + R"("s":{"0":)" + relative("hours", transform) + "}}")), expected)
        << transform;
  }
}

TEST(DayEvents, DisabledSchedulesCanBeReferredToDisabledEntriesNot) {
  SchedulerConf configuration =
      schedules_of(R"({"base":{"0":)" + absolute(R"({"e":{"Trigger":{"at":"12:00"}}})") + R"(},"x":{"0":)" +
                   relative("base", "null") + R"(},"y":{"0":)" + relative("base", "null", R"(["s"])") + "}}");
  configuration.schedules["base"].enabled = false;
  EXPECT_EQ(day_of(configuration), "12:00 r, 12:00 s");
  configuration.schedules["base"].entries["0"].enabled = false;
  EXPECT_EQ(day_of(configuration), "");
}

TEST(DayEvents, AtOneInstantEndsComeFirstAndTriggersLast) {
  const SchedulerConf configuration =
      schedules_of(R"({"z":{"0":)" + absolute(R"({"e":{"Interval":{"start":"10:00","end":"12:00"}}})", R"(["z"])") +
                   R"(},"m":{"0":)" + absolute(R"({"e":{"Interval":{"start":"12:00","end":"13:00"}}})", R"(["m"])") +
                   R"(},"a":{"0":)" + absolute(R"({"e":{"Trigger":{"at":"12:00"}}})", R"(["a"])", "0") + "}}");
  EXPECT_EQ(day_of(configuration), "10:00 z on, 12:00 z off, 12:00 m on, 12:00 a, 13:00 m off");
}

// Each schedule uses the one before it twice.
static SchedulerConf doubling(std::string_view first, int levels) {
  std::string schedules = fmt::format(R"({{"s0":{{"0":{}}})", first);
  std::string classifications = R"({"c0":{"all":[]})";
  for (int i = 1; i < levels; ++i) {
    const std::string entry = relative(fmt::format("s{}", i - 1), "null");
    schedules += fmt::format(R"(,"s{}":{{"0":{},"1":{}}})", i, entry, entry);
    classifications += fmt::format(R"(,"c{0}":{{"all":[{{"matches":"c{1}"}},{{"matches":"c{1}"}}]}})", i, i - 1);
  }
  SchedulerConf configuration = schedules_of(schedules + "}", classifications + "}");
  for (auto& [id, schedule] : configuration.schedules) {
    for (auto& [entry_id, entry] : schedule.entries) entry.if_date = Matches{fmt::format("c{}", levels - 1)};
  }
  return configuration;
}

TEST(DayEvents, DoublingReferencesAreBounded) {
  EXPECT_EQ(day_of(doubling(absolute("{}"), 60)), "");
  EXPECT_EQ(day_of(doubling(absolute(R"({"e":{"Trigger":{"at":"12:00"}}})"), 60)), "TooManyEvents");
}

// Each event has a copy of its ids: a few thousand events, and gigabytes.
TEST(ScheduleEvents, LongTextsAreBoundedAndTheDayGoesOn) {
  const std::string reference = R"({"e":{"Trigger":{"at":"12:00"}}})";
  for (const auto& [count, length] : {std::pair(1500, 1), std::pair(1, 50'000)}) {
    SchedulerConf configuration = doubling(absolute(reference), 13);
    configuration.schedules["s12"].entries["0"].activity_ids.emplace(count, std::string(length, 'x'));
    ComputeContext context(configuration);
    std::vector<IntermediateEvent> events;
    ASSERT_TRUE(context.compute_schedule_events(day, "s1", events));
    const auto computed = context.compute_schedule_events(day, "s12", events);
    ASSERT_FALSE(computed);
    EXPECT_EQ(computed.error().reason, "TooManyEvents");
    EXPECT_EQ(events.size(), 2u);
    EXPECT_TRUE(context.compute_day_events(day));
  }
}

TEST(ScheduleEvents, TellWhereTheyComeFromAndWhatLiesOnTheDay) {
  const SchedulerConf configuration = schedules_of(
      R"({"hours":{"e0":)" + absolute(R"({"o":{"Interval":{"start":"00:30","end":"20:00"}}})") + R"(},"s":{"e1":)" +
      relative("hours", R"({"Interval":{"start":{"RelativeTime":{"offsetSeconds":-3600}},
                                        "end":{"RelativeTime":{"offsetSeconds":18000}}}})") +
      R"(},"t":{"e2":)" + relative("hours", R"({"Trigger":{"at":{"RelativeTime":{"offsetSeconds":-3600}}}})") + "}}");
  ComputeContext context(configuration);
  std::vector<IntermediateEvent> events;
  ASSERT_TRUE(context.compute_schedule_events(day, "s", events));
  ASSERT_TRUE(context.compute_schedule_events(day, "t", events));
  EXPECT_EQ(
      json::sorted_compact(events),
      R"([{"activityIds":["r"],"actualEnd":"2025-03-02T00:00:00","actualStart":"2025-03-01T00:00:00","defaultIndex":0,)"
      R"("end":"2025-03-02T01:00:00","start":"2025-02-28T23:30:00",)"
      R"("trace":["/configuration/schedules/hours/entries/e0/events/AbsoluteEvents/o",)"
      R"("/configuration/schedules/s/entries/e1/events/RelativeEvents"],)"
      R"("triggerDelaySeconds":null,"triggerPeriodSeconds":null},)"
      R"({"activityIds":["r"],"actualEnd":null,"actualStart":null,"defaultIndex":0,"end":null,)"
      R"("start":"2025-02-28T23:30:00",)"
      R"("trace":["/configuration/schedules/hours/entries/e0/events/AbsoluteEvents/o",)"
      R"("/configuration/schedules/t/entries/e2/events/RelativeEvents"],)"
      R"("triggerDelaySeconds":null,"triggerPeriodSeconds":null}])");

  const auto missing = context.compute_schedule_events(day, "u", events);
  ASSERT_FALSE(missing);
  EXPECT_EQ(missing.error().message, "The resource u of type schedules does not exist in the database.");
  EXPECT_EQ(events.size(), 2u);
}

}  // namespace cuecaster::model
