// Turns a configuration into the events of calendar days, in local time without a time zone: a day is a
// date, whether its clock runs through 23, 24 or 25 hours.
//
//   ComputeContext context(configuration);
//   auto today = context.compute_day_events(date);
//
// An event belongs to the day on which its entry applies, but its time may lie on another date: music runs
// over midnight, and a relative event may begin before the midnight of its day. Whoever carries out a date's
// events needs those of the day before, the day itself and the day after in one list (merge_events).
// Compute each day once: random delays are drawn anew every time.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "cuecaster/model/computed_event.h"
#include "cuecaster/model/configuration.h"
#include "cuecaster/model/occurrences.h"

namespace cuecaster::model {

// Triggers every second can ask for billions of events; more in one day's list is refused with TooManyEvents.
inline constexpr std::size_t most_events_of_a_day = 500'000;

// Intermediate events hold copies of their ids and traces, which may be long: more bytes of them in one computation are
// refused in the same way.
inline constexpr std::size_t most_text_memory = 16 << 20;

// Uniform 32-bit words; the default is the thread's own generator, seeded by the system.
using RandomWords = std::function<std::uint32_t()>;
std::uint32_t random_word();

// Belongs to one computation: create it, use it for one or many days, drop it. The configuration must
// outlive it and stay as it is. One thread at a time.
class ComputeContext {
 public:
  explicit ComputeContext(const SchedulerConf& configuration, RandomWords random = random_word);

  // All that the enabled schedules do on the day, the latest event first: take them from the end.
  std::expected<std::vector<ComputedEvent>, ApiError> compute_day_events(Date day);

  // Appends what one schedule, enabled or not, has on the day, in no particular order, with where each event was
  // defined and what of it lies on the day. A failure leaves `events` as it was.
  std::expected<void, ApiError> compute_schedule_events(Date day, std::string_view schedule_id,
                                                        std::vector<IntermediateEvent>& events);

 private:
  // One entry's part of the day.
  struct Planned {
    std::shared_ptr<const EventSource> source;
    std::span<const Occurrence> occurrences;
  };

  std::expected<std::vector<Planned>, ApiError> plan(Date day);
  bool add_triggers(const Planned& entry, std::vector<ComputedEvent>& events);  // false: the list would be too long

  const SchedulerConf& configuration_;
  Occurrences occurrences_;
  RandomWords random_;
  std::size_t text_memory_ = 0;  // of the intermediate events so far
};

// Adds a further day to a list that is being consumed from its end; both are and stay latest first.
void merge_events(std::vector<ComputedEvent>& events, std::vector<ComputedEvent> more);

}  // namespace cuecaster::model
