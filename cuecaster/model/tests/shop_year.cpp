// A year of a shop, day by day, against what its owner expects: a plan for the week, and the odd days.
#include "fixture.h"

namespace cuecaster::model {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view classifications = R"({
  "holidays": {"date": {"inSet": ["2025-01-01", "2025-04-18", "2025-04-21", "2025-05-01", "2025-05-29", "2025-06-09",
                                  "2025-10-03", "2025-12-25", "2025-12-26", "2026-01-01"]}},
  "eves": {"all": [{"month": {"equals": 12}}, {"dayOfTheMonth": {"inSet": [24, 31]}}]},
  "workdays": {"all": [{"dayOfTheWeek": {"inInterval": ["Mon", "Sat"]}},
                       {"not": {"any": [{"matches": "holidays"}, {"matches": "eves"}]}}]},
  "saturdays": {"all": [{"matches": "workdays"}, {"dayOfTheWeek": {"equals": "Sat"}}]},
  "openSundays": {"date": {"inSet": ["2025-03-30", "2025-10-26"]}}
})";

constexpr std::string_view schedules = R"({
  "workingHours": {
    "weekday": {"ifDate": {"all": [{"matches": "workdays"}, {"not": {"matches": "saturdays"}}]},
                "events": {"AbsoluteEvents": {"open": {"Interval": {"start": "10:00", "end": "18:00"}}}}},
    "saturday": {"ifDate": {"matches": "saturdays"},
                 "events": {"AbsoluteEvents": {"open": {"Interval": {"start": "10:00", "end": "16:00"}}}}},
    "eve": {"ifDate": {"matches": "eves"},
            "events": {"AbsoluteEvents": {"open": {"Interval": {"start": "10:00", "end": "14:00"}}}}},
    "sunday": {"ifDate": {"matches": "openSundays"},
               "events": {"AbsoluteEvents": {"open": {"Interval": {"start": "13:00", "end": "17:00"}}}}}},
  "cafe": {"0": {"activityIds": ["cafe"], "ifDate": {"matches": "workdays"},
                 "events": {"AbsoluteEvents": {"open": {"Interval": {"start": "08:00", "end": "18:00"}}}}}},
  "shop": {
    "music": {"activityIds": ["music"], "events": {"RelativeEvents": {"relativeTo": "workingHours", "transform":
      {"Interval": {"start": {"RelativeTime": {"offsetSeconds": -900}},
                    "end": {"RelativeTime": {"offsetSeconds": 900}}}}}}},
    "hourly": {"activityIds": ["gong"], "defaultIndex": 0, "events": {"RelativeEvents": {"relativeTo": "workingHours",
      "transform": {"Interval": {"triggerPeriodSeconds": 3600}}}}},
    "closing": {"activityIds": ["closing"], "defaultIndex": 0, "events": {"RelativeEvents": {"relativeTo":
      "workingHours", "transform": {"Trigger": {"at": {"RelativeTime": {"from": "End", "offsetSeconds": -600}}}}}}},
    "offer": {"activityIds": ["offer"], "defaultIndex": 0, "ifDate": {"dayOfTheWeek": {"inWrappingInterval":
      ["Sat", "Mon"]}}, "events": {"RelativeEvents": {"relativeTo": "workingHours", "transform":
      {"Trigger": {"at": {"RelativeTime": {"offsetSeconds": 5400}}}}}}},
    "cleaning": {"activityIds": ["cleaning"], "ifDate": {"dayOfTheWeek": {"equals": "Fri"}}, "events":
      {"RelativeEvents": {"relativeTo": "workingHours", "transform":
      {"Interval": {"start": {"AbsoluteTime": {"time": "23:00"}}, "end": {"RelativeTime": {"offsetSeconds": 25200}}}}}}},
    "party": {"activityIds": ["party"], "ifDate": {"date": {"equals": "2025-12-31"}}, "events":
      {"RelativeEvents": {"relativeTo": "workingHours", "transform":
      {"Interval": {"start": {"AbsoluteTime": {"time": "22:00"}}, "end": {"RelativeTime": {"offsetSeconds": 39600}}}}}}}},
  "stocktaking": {"0": {"ifDate": {"all": [{"dayOfTheMonth": {"equals": 1}}, {"month": {"inSet": [4, 10]}}]},
                        "events": {"AbsoluteEvents": {"count": {"Trigger": {"at": "00:30"}}}}}},
  "reminder": {"0": {"activityIds": ["reminder"], "defaultIndex": 0, "events": {"RelativeEvents": {"relativeTo":
    "stocktaking", "transform": {"Trigger": {"at": {"RelativeTime": {"offsetSeconds": -3600}}}}}}}}
})";

// Monday to Sunday.
const std::string week[] = {
    "08:00 cafe on, 09:45 music on, 10:00 gong on, 10:00 gong, 11:00 gong, 11:30 offer, 12:00 gong, 13:00 gong, "
    "14:00 gong, 15:00 gong, 16:00 gong, 17:00 gong, 17:50 closing, 18:00 cafe off, 18:00 gong off, 18:15 music off",
    "08:00 cafe on, 09:45 music on, 10:00 gong on, 10:00 gong, 11:00 gong, 12:00 gong, 13:00 gong, 14:00 gong, "
    "15:00 gong, 16:00 gong, 17:00 gong, 17:50 closing, 18:00 cafe off, 18:00 gong off, 18:15 music off",
    week[1],
    week[1],
    week[1] + ", 23:00 cleaning on",
    "01:00 cleaning off, 08:00 cafe on, 09:45 music on, 10:00 gong on, 10:00 gong, 11:00 gong, 11:30 offer, "
    "12:00 gong, 13:00 gong, 14:00 gong, 15:00 gong, 15:50 closing, 16:00 gong off, 16:15 music off, 18:00 cafe off",
    ""};
const std::string saturday_after_a_holiday = week[5].substr(week[5].find("08:00"));
const std::string open_sunday =
    "12:45 music on, 13:00 gong on, 13:00 gong, 14:00 gong, 14:30 offer, 15:00 gong, 16:00 gong, 16:50 closing, "
    "17:00 gong off, 17:15 music off";
const std::string eve =
    "09:45 music on, 10:00 gong on, 10:00 gong, 11:00 gong, 12:00 gong, 13:00 gong, 13:50 closing, 14:00 gong off, "
    "14:15 music off";

const std::map<std::string, std::string> odd_days = {
    {"2025-01-01", ""},
    {"2025-03-30", open_sunday},  // the clocks go forward
    {"2025-03-31", week[0] + ", 23:30 reminder"},
    {"2025-04-18", ""},
    {"2025-04-19", saturday_after_a_holiday},
    {"2025-04-21", ""},
    {"2025-05-01", ""},
    {"2025-05-29", ""},
    {"2025-06-09", ""},
    {"2025-09-30", week[1] + ", 23:30 reminder"},
    {"2025-10-03", ""},
    {"2025-10-04", saturday_after_a_holiday},
    {"2025-10-26", open_sunday},  // the clocks go back
    {"2025-12-24", eve},
    {"2025-12-25", ""},
    {"2025-12-26", ""},
    {"2025-12-27", saturday_after_a_holiday},
    {"2025-12-31", eve + ", 22:00 party on"},
    {"2026-01-01", "01:00 party off"},
};

}  // namespace

TEST(ShopYear, EveryDayGoesByThePlan) {
  const SchedulerConf configuration = schedules_of(schedules, classifications);
  ComputeContext context(configuration);
  const Date first = 2025y / 1 / 1, last = 2026y / 1 / 1;

  // As a running service does it: each day is computed once, a day ahead, into the list that is being consumed.
  std::vector<ComputedEvent> events = context.compute_day_events(first).value();
  for (Date date = first; date <= last; date = date + std::chrono::days(1)) {
    merge_events(events, context.compute_day_events(date + std::chrono::days(1)).value());
    const auto odd = odd_days.find(text(date));
    EXPECT_EQ(take(events, date), odd == odd_days.end() ? week[int(date.weekday())] : odd->second) << text(date);
  }
}

}  // namespace cuecaster::model
