// Dates and times as people read them, without a time zone: the values and their text forms in JSON,
// paths and reports. Plain values; parsing never throws. The parse errors are shown to peers.
#pragma once

#include <chrono>
#include <compare>
#include <cstdint>
#include <expected>
#include <functional>
#include <string>
#include <string_view>

#include "json/json.h"

namespace audio_common {

enum class Weekday : std::uint8_t { Mon, Tue, Wed, Thu, Fri, Sat, Sun };

struct Date {
  std::chrono::local_days day{};  // since 1970-01-01

  Date() = default;
  explicit constexpr Date(std::chrono::local_days d) : day(d) {}
  constexpr Date(std::chrono::year_month_day d) : day(std::chrono::local_days(d)) {}  // Date(2025y / 3 / 1)
  std::chrono::year_month_day civil() const { return std::chrono::year_month_day(day); }
  Weekday weekday() const { return Weekday(std::chrono::weekday(day).iso_encoding() - 1); }

  auto operator<=>(const Date&) const = default;
  friend Date operator+(Date d, std::chrono::days n) { return Date(d.day + n); }
  friend Date operator-(Date d, std::chrono::days n) { return Date(d.day - n); }
  friend std::chrono::days operator-(Date a, Date b) { return a.day - b.day; }
};

struct TimeOfDay {
  std::uint32_t seconds = 0;      // since midnight, 0 to 86399
  std::uint32_t nanoseconds = 0;  // from 1,000,000,000 on within a leap second, which shows as second 60

  auto operator<=>(const TimeOfDay&) const = default;
};

struct DateTime {
  Date date;
  TimeOfDay time;

  auto operator<=>(const DateTime&) const = default;
  // Any duration may be added; at the ends of the calendar (the years -32767 and 32767) the time stays.
  template <class Rep, class Period>
  friend DateTime operator+(const DateTime& t, std::chrono::duration<Rep, Period> d) {
    const auto whole = std::chrono::floor<std::chrono::seconds>(d);
    return t.plus(whole, d - whole);
  }
  template <class Rep, class Period>
  friend DateTime operator-(const DateTime& t, std::chrono::duration<Rep, Period> d) {
    return t + -d;
  }
  // The distance; beyond 292 years the largest or smallest value.
  friend std::chrono::nanoseconds operator-(const DateTime& a, const DateTime& b);

 private:
  DateTime plus(std::chrono::seconds whole, std::chrono::nanoseconds rest) const;
};

// "2025-03-01"; years outside 0 to 9999 with a sign.
std::string text(const Date& date);
std::expected<Date, std::string> parse_date(std::string_view text);

// "08:30:00", with a fraction of 3, 6 or 9 digits where there is one. Read also without seconds.
std::string text(const TimeOfDay& time);
std::expected<TimeOfDay, std::string> parse_time_of_day(std::string_view text);

// "2025-03-01T08:30:00" with the same fraction.
std::string text(const DateTime& time);
std::expected<DateTime, std::string> parse_date_time(std::string_view text);

// "Mon"; read in any letter case, also as "Monday".
std::string text(Weekday day);
std::string_view long_name(Weekday day);
std::expected<Weekday, std::string> parse_weekday(std::string_view text);

constexpr auto describe(json::As<Date>) {
  return json::text<Date>("a formatted date string", parse_date, [](const Date& d) { return text(d); });
}
constexpr auto describe(json::As<TimeOfDay>) {
  return json::text<TimeOfDay>("a formatted time string", parse_time_of_day,
                               [](const TimeOfDay& t) { return text(t); });
}
constexpr auto describe(json::As<DateTime>) {
  return json::text<DateTime>("a formatted date and time string", parse_date_time,
                              [](const DateTime& t) { return text(t); });
}
constexpr auto describe(json::As<Weekday>) {
  return json::text<Weekday>("Weekday", parse_weekday, [](const Weekday& d) { return text(d); });
}

}  // namespace audio_common

template <>
struct std::hash<audio_common::Date> {
  std::size_t operator()(const audio_common::Date& d) const { return d.day.time_since_epoch().count(); }
};
