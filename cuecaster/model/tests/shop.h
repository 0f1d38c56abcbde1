// A shop's calendar: working hours by date, holidays, music around them, triggers, and intervals over midnight.
#pragma once

#include "cuecaster/model/tests/fixture.h"

namespace cuecaster::model {

inline constexpr std::string_view shop_classifications = R"({
  "holidays": {"date": {"inSet": ["2025-01-01", "2025-04-18", "2025-04-21", "2025-05-01", "2025-05-29", "2025-06-09",
                                  "2025-10-03", "2025-12-25", "2025-12-26", "2026-01-01"]}},
  "eves": {"all": [{"month": {"equals": 12}}, {"dayOfTheMonth": {"inSet": [24, 31]}}]},
  "workdays": {"all": [{"dayOfTheWeek": {"inInterval": ["Mon", "Sat"]}},
                       {"not": {"any": [{"matches": "holidays"}, {"matches": "eves"}]}}]},
  "saturdays": {"all": [{"matches": "workdays"}, {"dayOfTheWeek": {"equals": "Sat"}}]},
  "openSundays": {"date": {"inSet": ["2025-03-30", "2025-10-26"]}}
})";

inline constexpr std::string_view shop_schedules = R"({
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

inline SchedulerConf shop_configuration() { return schedules_of(shop_schedules, shop_classifications); }

}  // namespace cuecaster::model
