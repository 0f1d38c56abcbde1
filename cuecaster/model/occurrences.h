// What the schedules have on one day, before intervals are expanded into triggers: each event's times, and
// where in the configuration it comes from. Relative events follow their references from schedule to schedule.
// Part of a ComputeContext.
#pragma once

#include <deque>
#include <expected>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "audio_common/calendar.h"
#include "cuecaster/model/configuration.h"

namespace cuecaster::model {

using audio_common::DateTime;

// A few schedules that refer to each other twice over can ask for billions; more than this in one day, or in
// one list of intermediate events, is refused with TooManyEvents.
inline constexpr std::size_t most_occurrences = 100'000;

// The entry that gave an event, and for a relative entry the origin of the event that it refers to.
// The pointers lead into the configuration.
struct Origin {
  const std::string* schedule_id;
  const std::string* entry_id;
  const ScheduleEntry* entry;
  const std::string* event_id;  // null pointer for relative events
  const Origin* reference;      // null pointer for absolute events
};

struct Occurrence {
  DateTime start;
  std::optional<DateTime> end;  // absent for a trigger
  std::optional<std::uint32_t> trigger_period_seconds;
  std::optional<std::uint32_t> trigger_delay_seconds;
  const Origin* origin;
};

// The moment that `time` means for a transformed event. An absent time is the referenced event's own.
DateTime resolve_flexible_time(const std::optional<FlexibleTime>& time, const Occurrence& reference, StartOrEnd side,
                               Date day);

class Occurrences {
 public:
  explicit Occurrences(const SchedulerConf& configuration)
      : configuration_(configuration), classifier_(configuration.date_classifications) {}

  // Of one schedule, enabled or not. Each schedule is computed once a day, however many refer to it; the
  // result stands until another day is asked for.
  std::expected<const std::vector<Occurrence>*, ApiError> on(Date day, const std::string& schedule_id);

 private:
  struct Computed {
    bool done = false;  // until then it is on the chain of references being followed
    std::vector<Occurrence> occurrences;
  };

  std::expected<void, ApiError> add_entry(const Origin& entry, std::vector<Occurrence>& out);
  std::expected<void, ApiError> add_absolute(const Origin& entry, const AbsoluteEvents& events,
                                             std::vector<Occurrence>& out);
  std::expected<void, ApiError> add_relative(const Origin& entry, const RelativeEvents& events,
                                             std::vector<Occurrence>& out);

  const SchedulerConf& configuration_;
  DateClassifier classifier_;
  Date day_;
  std::unordered_map<std::string_view, Computed> schedules_;  // on day_
  std::set<std::string_view> chain_;                          // those being computed, each referring to the next
  std::deque<Origin> origins_;                                // one for each occurrence on day_
};

}  // namespace cuecaster::model
