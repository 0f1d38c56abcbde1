#include "cuecaster/model/compute.h"

#include <algorithm>
#include <functional>
#include <random>

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

namespace {

using Kind = ComputedEvent::Kind;

std::shared_ptr<const EventSource> source_of(const Occurrence& occurrence, const Schedule& schedule) {
  const Origin& origin = *occurrence.origin;
  return std::make_shared<EventSource>(EventSource{*origin.entry->activity_ids, origin.entry->default_index,
                                                   *origin.schedule_id, *origin.entry_id, schedule.owner,
                                                   schedule.apply_to});
}

bool has_action(const EventSource& source) {
  return source.default_index && *source.default_index < source.activity_ids.size();
}

// Uniform in 0 to bound - 1, from one random word or at most two.
std::uint32_t draw_delay(std::uint32_t bound, const RandomWords& random) {
  if (bound == 0) return 0;
  const std::uint64_t product = std::uint64_t{bound} * random();
  const auto delay = static_cast<std::uint32_t>(product >> 32);
  const auto rest = static_cast<std::uint32_t>(product);
  if (rest <= (std::uint64_t{1} << 32) - bound) return delay;
  const std::uint64_t carry = std::uint64_t{bound} * random() >> 32;
  return delay + static_cast<std::uint32_t>((rest + carry) >> 32);
}

std::int64_t seconds_between(const DateTime& start, const DateTime& end) {
  return (end.date - start.date).count() * std::int64_t{86400} + end.time.seconds - start.time.seconds;
}

}  // namespace

std::uint32_t random_word() {
  thread_local std::mt19937 generator{std::random_device{}()};
  return generator();
}

ComputeContext::ComputeContext(const SchedulerConf& configuration, RandomWords random)
    : configuration_(configuration), occurrences_(configuration), random_(std::move(random)) {}

std::expected<std::vector<ComputedEvent>, ApiError> ComputeContext::compute_day_events(Date day) {
  std::vector<ComputedEvent> events;
  for (const auto& [id, schedule] : configuration_.schedules) {
    if (!schedule.enabled) continue;
    const auto occurrences = occurrences_.on(day, id);
    if (!occurrences) return std::unexpected(occurrences.error());
    if (!expand(schedule, **occurrences, events)) {
      return std::unexpected(too_many_events_error(id, most_events_of_a_day));
    }
  }
  std::ranges::sort(events, std::greater<>());
  return events;
}

bool ComputeContext::expand(const Schedule& schedule, const std::vector<Occurrence>& occurrences,
                            std::vector<ComputedEvent>& events) {
  std::shared_ptr<const EventSource> source;
  const ScheduleEntry* entry = nullptr;
  for (const Occurrence& occurrence : occurrences) {
    if (!occurrence.origin->entry->activity_ids) continue;
    if (occurrence.origin->entry != entry) source = source_of(occurrence, schedule);
    entry = occurrence.origin->entry;
    if (!occurrence.end) {
      if (has_action(*source)) events.push_back({occurrence.start, Kind::Trigger, source});
      continue;
    }
    // At one instant ends come before starts: an interval without length would never end.
    if (*occurrence.end <= occurrence.start) continue;
    events.push_back({occurrence.start, Kind::IntervalStart, source});
    events.push_back({*occurrence.end, Kind::IntervalEnd, source});
    if (has_action(*source) && !add_triggers(occurrence, source, events)) return false;
  }
  return events.size() <= most_events_of_a_day;
}

bool ComputeContext::add_triggers(const Occurrence& interval, const std::shared_ptr<const EventSource>& source,
                                  std::vector<ComputedEvent>& events) {
  if (!interval.trigger_period_seconds) return true;
  const std::uint32_t period = *interval.trigger_period_seconds;
  const std::size_t room = most_events_of_a_day - std::min(events.size(), most_events_of_a_day);
  // A period of 0 stands in no accepted configuration, but a file may have been written by hand.
  if (period == 0 || static_cast<std::uint64_t>(seconds_between(interval.start, *interval.end)) / period >= room) {
    return false;
  }
  for (DateTime step = interval.start; step <= *interval.end; step = step + std::chrono::seconds(period)) {
    const std::uint32_t delay = draw_delay(interval.trigger_delay_seconds.value_or(0), random_);
    const DateTime time = step + std::chrono::seconds(delay);
    if (time < *interval.end) events.push_back({time, Kind::Trigger, source});
  }
  return true;
}

void merge_events(std::vector<ComputedEvent>& events, std::vector<ComputedEvent> more) {
  const auto middle = static_cast<std::ptrdiff_t>(events.size());
  events.insert(events.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
  std::inplace_merge(events.begin(), events.begin() + middle, events.end(), std::greater<>());
}

}  // namespace cuecaster::model
