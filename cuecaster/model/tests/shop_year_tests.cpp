// A year of a shop, day by day, against what its owner expects: a plan for the week, and the odd days.
#include "fixture.h"
#include "shop.h"

namespace cuecaster::model {

namespace {

using namespace std::chrono_literals;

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
  const SchedulerConf configuration = shop_configuration();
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
