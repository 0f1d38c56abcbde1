#include "cuecaster/model/day_span.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

namespace {

// In seconds after the day's midnight. From the start it covers noon, so that it is never empty.
struct Range {
  std::int64_t first = 43200, last = 43200;

  void include(std::int64_t from, std::int64_t to) {
    first = std::min(first, from);
    last = std::max(last, to);
  }
  void include(const Range& other) { include(other.first, other.last); }
};

class Ranges {
 public:
  explicit Ranges(const std::map<std::string, Schedule>& schedules) : schedules_(schedules) {}

  // A chain that is too long or leads back to itself is refused where events are computed.
  Range of(const std::string& schedule_id, std::size_t chain = 0) {
    const auto schedule = schedules_.find(schedule_id);
    if (schedule == schedules_.end() || chain > longest_reference_chain) return {};
    const auto [known, is_new] = known_.try_emplace(schedule_id);
    if (!is_new) return known->second;
    Range range;
    for (const auto& [id, entry] : schedule->second.entries) {
      if (const auto* relative = std::get_if<RelativeEvents>(&entry.events)) {
        range.include(moved(of(relative->relative_to, chain + 1), relative->transform));
      } else {
        for (const auto& [event_id, event] : std::get<AbsoluteEvents>(entry.events).events) include(event, range);
      }
    }
    return known_[schedule_id] = range;
  }

 private:
  static void include(const Event& event, Range& range) {
    if (const auto* interval = std::get_if<Interval<TimeOfDay>>(&event)) {
      range.include(interval->start.seconds, interval->end.seconds);
    } else {
      const std::int64_t at = std::get<Trigger<TimeOfDay>>(event).at.seconds;
      range.include(at, at);
    }
  }

  static Range moved(const Range& reference, const std::optional<Transform>& transform) {
    if (!transform) return reference;
    Range range;
    if (const auto* interval = std::get_if<Interval<std::optional<FlexibleTime>>>(&*transform)) {
      range.include(moved(reference, interval->start));
      range.include(moved(reference, interval->end));
    } else {
      range.include(moved(reference, std::get<Trigger<std::optional<FlexibleTime>>>(*transform).at));
    }
    return range;
  }
  static Range moved(const Range& reference, const std::optional<FlexibleTime>& time) {
    if (!time) return reference;
    if (const auto* relative = std::get_if<RelativeTime>(&*time)) {
      return {reference.first + relative->offset_seconds, reference.last + relative->offset_seconds};
    }
    const std::int64_t at = std::get<AbsoluteTime>(*time).time.seconds;
    return {at, at};
  }

  const std::map<std::string, Schedule>& schedules_;
  std::unordered_map<std::string_view, Range> known_;  // by the ids in schedules_
};

}  // namespace

DaySpan day_span(const SchedulerConf& configuration, std::chrono::days limit) {
  Ranges ranges(configuration.schedules);
  Range all;
  for (const auto& [id, schedule] : configuration.schedules)
    if (schedule.enabled) all.include(ranges.of(id));
  const auto day_of = [&](std::int64_t second) {
    return std::clamp(std::chrono::floor<std::chrono::days>(std::chrono::seconds(second)), -limit, limit);
  };
  return {day_of(all.first), day_of(all.last)};
}

}  // namespace cuecaster::model
