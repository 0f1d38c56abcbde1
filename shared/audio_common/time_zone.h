// A time zone's rules, evaluated by our own code: the C library would have to be told the zone
// through the environment, which no running service may write. An immutable value; any thread may use it.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "audio_common/calendar.h"
#include "audio_common/clock.h"

namespace audio_common {

// A POSIX rule: "CET-1CEST,M3.5.0,M10.5.0/3".
struct ZoneRule {
  struct Change {
    enum class Kind : std::uint8_t { julian, day_of_year, month_week_day } kind = Kind::month_week_day;
    int month = 0, week = 0, day = 0;  // day: of the year for the first two kinds, else Sunday = 0
    int seconds = 7200;                // after midnight, by the clock in force until then
  };
  int standard_offset = 0;  // seconds east of Greenwich
  int summer_offset = 0;
  std::optional<Change> summer_begins, summer_ends;  // both or none

  static std::expected<ZoneRule, std::string> parse(std::string_view text);
  int offset_at(std::int64_t utc) const;
};

class TimeZone {
 public:
  TimeZone() = default;  // UTC
  explicit TimeZone(const ZoneRule& rule) : rule_(rule) {}
  // The tables of a zone file, and the rule in its footer for the time after them.
  static std::expected<TimeZone, std::string> from_file(std::string_view content);

  DateTime local(Clock::Wall time) const;
  // A local time that comes twice means its first; one that the clocks skip, the moment they are put forward.
  Clock::Wall utc(const DateTime& local) const;

 private:
  struct Transition {
    std::int64_t utc;
    int offset;  // from then on
  };
  int offset_at(std::int64_t utc) const;

  std::shared_ptr<const std::vector<Transition>> transitions_;  // in ascending order, the first of all time
  std::optional<ZoneRule> rule_;                                // after the last one
};

}  // namespace audio_common
