#include <gtest/gtest.h>

#include "audio_common/calendar.h"

namespace audio_common {
namespace {

using namespace std::chrono_literals;

template <class T>
std::string shown(const std::expected<T, std::string>& parsed) {
  return parsed ? text(*parsed) : parsed.error();
}

TEST(Calendar, ReadsAndWritesTheTextForms) {
  struct Case {
    std::string (*read)(std::string_view);
    std::string_view given, shown;
  };
  constexpr auto date = [](std::string_view t) { return shown(parse_date(t)); };
  constexpr auto time = [](std::string_view t) { return shown(parse_time_of_day(t)); };
  constexpr auto both = [](std::string_view t) { return shown(parse_date_time(t)); };
  constexpr auto day = [](std::string_view t) { return shown(parse_weekday(t)); };
  const Case cases[] = {
      {date, "2025-03-01", "2025-03-01"},
      {date, "2024-2-29", "2024-02-29"},
      {date, "2025-02-29", "input is out of range"},
      {date, "2025-13-01", "input is out of range"},
      {date, "2025-03", "premature end of input"},
      {date, "2025-03-01x", "trailing input"},
      {date, "20250-03-01", "input contains invalid characters"},
      {date, "+12025-03-01", "+12025-03-01"},
      {date, "-0001-03-01", "-0001-03-01"},
      {date, "+99999999999-03-01", "input is out of range"},
      {time, "08:00", "08:00:00"},
      {time, "8 : 5 : 07.5 ", "08:05:07.500"},
      {time, "23:59:59.000001", "23:59:59.000001"},
      {time, "23:59:59.0000000019", "23:59:59.000000001"},
      {time, "23:59:60.25", "23:59:60.250"},
      {time, "25:00", "input is out of range"},
      {time, "08:60", "input is out of range"},
      {time, "08", "premature end of input"},
      {time, "", "premature end of input"},
      {time, "aa:00", "input contains invalid characters"},
      {time, "08:00:00.", "premature end of input"},
      {time, "08:00 x", "trailing input"},
      {both, "2024-03-01T08:30:00.5", "2024-03-01T08:30:00.500"},
      {both, "2024-03-01 08:30:00", "input contains invalid characters"},
      {both, "2024-03-01t08:30:00", "input contains invalid characters"},
      {both, "2024-03-01T08:30", "premature end of input"},
      {day, "mOnDaY", "Mon"},
      {day, "sun", "Sun"},
      {day, "Tues", "short or long weekday names expected"},
  };
  for (const Case& c : cases) EXPECT_EQ(c.read(c.given), c.shown) << c.given;
}

TEST(Calendar, AddsDurationsOfAnySize) {
  const DateTime time = *parse_date_time("2024-02-28T23:59:59.5");
  EXPECT_EQ(text(time + 1s), "2024-02-29T00:00:00.500");
  EXPECT_EQ(text(time - 24h), "2024-02-27T23:59:59.500");
  EXPECT_EQ(text(time - 600ms), "2024-02-28T23:59:58.900");
  EXPECT_EQ(text(time + std::chrono::seconds::max()), "+32767-12-31T23:59:59");
  EXPECT_EQ(text(time + std::chrono::seconds::min()), "-32767-01-01T00:00:00");
  EXPECT_EQ((time + 300s) - time, 300s);
  EXPECT_EQ(time - (time + 1500ms), -1500ms);
  EXPECT_EQ((time + std::chrono::seconds::max()) - time, std::chrono::nanoseconds::max());
  EXPECT_EQ(time.date.weekday(), Weekday::Wed);
}

}  // namespace
}  // namespace audio_common
