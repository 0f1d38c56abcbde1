#include "audio_common/calendar.h"

#include <algorithm>
#include <fmt/format.h>
#include <limits>
#include <strings.h>

namespace audio_common {

namespace {

constexpr std::uint32_t second = 1'000'000'000;  // in nanoseconds
constexpr std::int64_t day = 86400;

constexpr std::string_view invalid = "input contains invalid characters";
constexpr std::string_view too_short = "premature end of input";
constexpr std::string_view out_of_range = "input is out of range";
constexpr std::string_view too_long = "trailing input";

// Reads fields from the left; the first fault stands and makes the rest of no effect.
class Scanner {
 public:
  explicit Scanner(std::string_view text) : rest_(text) {}

  std::uint32_t number(std::size_t most_digits, std::uint32_t most) {
    skip_spaces();
    std::uint64_t value = 0;
    std::size_t digits = 0;
    for (; digits < most_digits && digits < rest_.size() && is_digit(rest_[digits]); ++digits)
      value = std::min<std::uint64_t>(value * 10 + (rest_[digits] - '0'), UINT32_MAX);
    if (digits == 0) return fail(rest_.empty() ? too_short : invalid);
    rest_.remove_prefix(digits);
    if (value > most) return fail(out_of_range);
    return std::uint32_t(value);
  }
  void literal(char c) {
    skip_spaces();
    if (!skip(c)) fail(rest_.empty() ? too_short : invalid);
  }
  bool skip(char c) {
    if (!rest_.starts_with(c)) return false;
    rest_.remove_prefix(1);
    return true;
  }
  bool skip_after_spaces(char c) {
    const auto place = rest_.find_first_not_of(" \t\r\n");
    if (place == rest_.npos || rest_[place] != c) return false;
    rest_.remove_prefix(place + 1);
    return true;
  }

  int year() {
    skip_spaces();
    const bool negative = rest_.starts_with('-'), has_sign = negative || rest_.starts_with('+');
    if (has_sign) rest_.remove_prefix(1);
    const int value = int(number(has_sign ? 10 : 4, int(std::chrono::year::max())));
    return negative ? -value : value;
  }
  Date date() {
    const int y = year();
    literal('-');
    const auto m = number(2, 12);
    literal('-');
    const auto d = number(2, 31);
    if (fault_.empty() && (std::chrono::year(y) / m / d).ok()) return Date(std::chrono::year(y) / m / d);
    fail(out_of_range);
    return {};
  }
  enum class Seconds { optional, required };
  TimeOfDay time(Seconds seconds) {
    TimeOfDay time;
    time.seconds = number(2, 23) * 3600;
    literal(':');
    time.seconds += number(2, 59) * 60;
    if (seconds == Seconds::required)
      literal(':');
    else if (!skip_after_spaces(':'))
      return time;
    const auto s = number(2, 60);
    time.seconds += std::min(s, 59u);
    if (s == 60) time.nanoseconds = second;
    if (skip('.')) time.nanoseconds += fraction();
    return time;
  }

  // Empty when the whole text was read without a fault.
  std::string_view end() {
    skip_spaces();
    if (fault_.empty() && !rest_.empty()) fault_ = too_long;
    return fault_;
  }

 private:
  static bool is_digit(char c) { return c >= '0' && c <= '9'; }
  void skip_spaces() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }
  std::uint32_t fail(std::string_view fault) {
    if (fault_.empty()) fault_ = fault;
    return 0;
  }
  std::uint32_t fraction() {
    if (rest_.empty() || !is_digit(rest_[0])) return fail(rest_.empty() ? too_short : invalid);
    std::uint32_t value = 0, weight = second / 10;
    for (; !rest_.empty() && is_digit(rest_[0]); weight /= 10, rest_.remove_prefix(1))
      value += (rest_[0] - '0') * weight;  // what is finer than a nanosecond has no weight
    return value;
  }

  std::string_view rest_, fault_;
};

template <class T>
std::expected<T, std::string> result(Scanner& scanner, const T& value) {
  if (const auto fault = scanner.end(); !fault.empty()) return std::unexpected(std::string(fault));
  return value;
}

constexpr std::string_view weekday_names[] = {"Monday", "Tuesday",  "Wednesday", "Thursday",
                                              "Friday", "Saturday", "Sunday"};

// The ends of the calendar.
const Date first_date{std::chrono::year::min() / 1 / 1}, last_date{std::chrono::year::max() / 12 / 31};

}  // namespace

DateTime DateTime::plus(std::chrono::seconds whole, std::chrono::nanoseconds rest) const {
  // Days are split off first: the sum of the seconds since 1970 and any 64-bit number may not fit.
  const std::int64_t nanoseconds = time.nanoseconds + rest.count();
  const std::int64_t seconds = time.seconds + whole.count() % day + nanoseconds / second;
  const std::int64_t days = date.day.time_since_epoch().count() + whole.count() / day +
                            (seconds >= 0 ? seconds / day : (seconds - day + 1) / day);
  if (days < first_date.day.time_since_epoch().count()) return {first_date, {}};
  if (days > last_date.day.time_since_epoch().count()) return {last_date, {std::uint32_t(day - 1), 0}};
  const auto of_day = std::uint32_t((seconds % day + day) % day);
  return {Date(std::chrono::local_days(std::chrono::days(days))), {of_day, std::uint32_t(nanoseconds % second)}};
}

std::chrono::nanoseconds operator-(const DateTime& a, const DateTime& b) {
  const std::int64_t seconds =
      (a.date - b.date).count() * day + std::int64_t(a.time.seconds) - std::int64_t(b.time.seconds);
  constexpr std::int64_t most = std::numeric_limits<std::int64_t>::max() / second - 2;
  if (seconds > most) return std::chrono::nanoseconds::max();
  if (seconds < -most) return std::chrono::nanoseconds::min();
  return std::chrono::seconds(seconds) +
         std::chrono::nanoseconds(std::int64_t(a.time.nanoseconds) - std::int64_t(b.time.nanoseconds));
}

std::string text(const Date& date) {
  const auto civil = date.civil();
  const int year = int(civil.year());
  const auto month = unsigned(civil.month()), day = unsigned(civil.day());
  if (year >= 0 && year <= 9999) return fmt::format("{:04}-{:02}-{:02}", year, month, day);
  return fmt::format("{:+05}-{:02}-{:02}", year, month, day);
}

std::expected<Date, std::string> parse_date(std::string_view text) {
  Scanner scanner(text);
  const Date date = scanner.date();
  return result(scanner, date);
}

std::string text(const TimeOfDay& time) {
  const bool leap = time.nanoseconds >= second;
  const std::uint32_t fraction = time.nanoseconds % second;
  std::string out =
      fmt::format("{:02}:{:02}:{:02}", time.seconds / 3600, time.seconds / 60 % 60, time.seconds % 60 + leap);
  if (fraction == 0) return out;
  if (fraction % 1'000'000 == 0) return out + fmt::format(".{:03}", fraction / 1'000'000);
  if (fraction % 1000 == 0) return out + fmt::format(".{:06}", fraction / 1000);
  return out + fmt::format(".{:09}", fraction);
}

std::expected<TimeOfDay, std::string> parse_time_of_day(std::string_view text) {
  Scanner scanner(text);
  const TimeOfDay time = scanner.time(Scanner::Seconds::optional);
  return result(scanner, time);
}

std::string text(const DateTime& time) { return text(time.date) + "T" + text(time.time); }

std::expected<DateTime, std::string> parse_date_time(std::string_view text) {
  Scanner scanner(text);
  DateTime time;
  time.date = scanner.date();
  scanner.literal('T');
  time.time = scanner.time(Scanner::Seconds::required);
  return result(scanner, time);
}

std::string text(Weekday day) { return std::string(long_name(day).substr(0, 3)); }
std::string_view long_name(Weekday day) { return weekday_names[int(day)]; }

std::expected<Weekday, std::string> parse_weekday(std::string_view text) {
  for (int i = 0; i < 7; ++i) {
    const std::string_view name = weekday_names[i];
    const bool length_fits = text.size() == 3 || text.size() == name.size();
    if (length_fits && strncasecmp(text.data(), name.data(), text.size()) == 0) return Weekday(i);
  }
  return std::unexpected("short or long weekday names expected");
}

}  // namespace audio_common
