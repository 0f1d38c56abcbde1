#include "cuecaster/model/compute.h"

#include <algorithm>
#include <functional>
#include <random>
#include <ranges>

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

namespace {

using Kind = ComputedEvent::Kind;

std::shared_ptr<const EventSource> source_of(const Origin& origin, const Schedule& schedule) {
  return std::make_shared<EventSource>(EventSource{*origin.entry->activity_ids, origin.entry->default_index,
                                                   *origin.schedule_id, *origin.entry_id, schedule.owner,
                                                   schedule.apply_to});
}

// At one instant ends come before starts: an interval without length would never end.
bool lasts(const Occurrence& interval) { return interval.end && *interval.end > interval.start; }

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
  auto planned = plan(day);
  if (!planned) return std::unexpected(planned.error());

  // Entries are put in order before they are expanded: then thousands of events need no more than their times and
  // kinds compared.
  const auto latest_first = [](Kind kind) {
    return [kind](const Planned& a, const Planned& b) { return order_within(kind, *a.source, *b.source) > 0; };
  };
  std::vector<ComputedEvent> events;
  std::ranges::sort(*planned, latest_first(Kind::IntervalStart));
  for (const Planned& entry : *planned) {
    for (const Occurrence& occurrence : entry.occurrences | std::views::filter(lasts)) {
      events.push_back({occurrence.start, Kind::IntervalStart, entry.source});
      events.push_back({*occurrence.end, Kind::IntervalEnd, entry.source});
    }
  }
  std::erase_if(*planned, [](const Planned& entry) { return !entry.source->has_action(); });
  std::ranges::sort(*planned, latest_first(Kind::Trigger));
  for (const Planned& entry : *planned) {
    if (!add_triggers(entry, events)) {
      return std::unexpected(too_many_events_error(entry.source->schedule_id, most_events_of_a_day));
    }
  }
  std::ranges::stable_sort(events, [](const ComputedEvent& a, const ComputedEvent& b) {
    return a.time != b.time ? a.time > b.time : a.kind > b.kind;
  });
  return events;
}

std::expected<std::vector<ComputeContext::Planned>, ApiError> ComputeContext::plan(Date day) {
  std::vector<Planned> planned;
  for (const auto& [id, schedule] : configuration_.schedules) {
    if (!schedule.enabled) continue;
    const auto occurrences = occurrences_.on(day, id);
    if (!occurrences) return std::unexpected(occurrences.error());
    for (auto first = (*occurrences)->begin(), end = (*occurrences)->end(); first != end;) {
      const Origin& origin = *first->origin;
      const auto last = std::find_if(first, end, [&](const Occurrence& o) { return o.origin->entry != origin.entry; });
      if (origin.entry->activity_ids) planned.push_back({source_of(origin, schedule), {first, last}});
      first = last;
    }
  }
  return planned;
}

bool ComputeContext::add_triggers(const Planned& entry, std::vector<ComputedEvent>& events) {
  for (const Occurrence& occurrence : entry.occurrences) {
    if (!occurrence.end) events.push_back({occurrence.start, Kind::Trigger, entry.source});
    if (!lasts(occurrence) || !occurrence.trigger_period_seconds) continue;

    const std::uint32_t period = *occurrence.trigger_period_seconds;
    const auto length = static_cast<std::uint64_t>(seconds_between(occurrence.start, *occurrence.end));
    // A period of 0 stands in no accepted configuration, but a file may have been written by hand.
    if (period == 0 || events.size() + length / period >= most_events_of_a_day) return false;
    // Counted, since the calendar's last second has none after it.
    for (std::uint64_t step = 0; step <= length; step += period) {
      const std::uint32_t delay = draw_delay(occurrence.trigger_delay_seconds.value_or(0), random_);
      const DateTime time = occurrence.start + std::chrono::seconds(step + delay);
      if (time < *occurrence.end) events.push_back({time, Kind::Trigger, entry.source});
    }
  }
  return true;
}

void merge_events(std::vector<ComputedEvent>& events, std::vector<ComputedEvent> more) {
  const auto middle = static_cast<std::ptrdiff_t>(events.size());
  events.insert(events.end(), std::move_iterator(more.begin()), std::move_iterator(more.end()));
  std::inplace_merge(events.begin(), events.begin() + middle, events.end(), std::greater<>());
}

}  // namespace cuecaster::model
