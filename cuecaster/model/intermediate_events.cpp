// The part of a computation that people look at: where each event comes from, and what of it lies on the day.
#include <algorithm>

#include "cuecaster/model/compute.h"
#include "cuecaster/model/errors.h"

namespace cuecaster::model {

namespace {

std::vector<std::string> trace_of(const Origin* origin) {
  std::vector<std::string> trace;
  for (; origin; origin = origin->reference) {
    const std::string kind = origin->event_id ? "AbsoluteEvents/" + *origin->event_id : "RelativeEvents";
    trace.push_back(
        fmt::format("/configuration/schedules/{}/entries/{}/events/{}", *origin->schedule_id, *origin->entry_id, kind));
  }
  std::ranges::reverse(trace);
  return trace;
}

std::size_t memory_of(const std::optional<std::vector<std::string>>& texts) {
  std::size_t bytes = 0;
  if (texts)
    for (const std::string& text : *texts) bytes += sizeof text + text.size();
  return bytes;
}

void clip_to(Date day, IntermediateEvent& event) {
  if (!event.end) {
    if (event.start.date == day) event.actual_start = event.start;
    return;
  }
  if (event.end->date < day || event.start.date > day || event.start > *event.end) return;
  event.actual_start = std::max(event.start, DateTime{day, {}});
  event.actual_end = std::min(*event.end, DateTime{day + std::chrono::days(1), {}});
}

}  // namespace

std::expected<void, ApiError> ComputeContext::compute_schedule_events(Date day, std::string_view schedule_id,
                                                                      std::vector<IntermediateEvent>& events) {
  const std::string id(schedule_id);
  const auto occurrences = occurrences_.on(day, id);
  if (!occurrences) return std::unexpected(occurrences.error());
  if (events.size() + (*occurrences)->size() > most_occurrences) {
    return std::unexpected(too_many_events_error(id, most_occurrences));
  }
  const std::size_t count_before = events.size();
  std::size_t memory = text_memory_;
  for (const Occurrence& occurrence : **occurrences) {
    IntermediateEvent& event = events.emplace_back();
    event.start = occurrence.start;
    event.end = occurrence.end;
    event.trigger_period_seconds = occurrence.trigger_period_seconds;
    event.trigger_delay_seconds = occurrence.trigger_delay_seconds;
    event.activity_ids = occurrence.origin->entry->activity_ids;
    event.default_index = occurrence.origin->entry->default_index;
    event.trace = trace_of(occurrence.origin);
    memory += memory_of(event.activity_ids) + memory_of(event.trace);
    if (memory > most_text_memory) {
      const std::size_t fitting = events.size() - 1;
      events.resize(count_before);
      return std::unexpected(too_many_events_error(id, fitting));
    }
    clip_to(day, event);
  }
  text_memory_ = memory;
  return {};
}

}  // namespace cuecaster::model
