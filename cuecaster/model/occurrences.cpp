#include "cuecaster/model/occurrences.h"

#include "cuecaster/model/errors.h"

namespace cuecaster::model {

DateTime resolve_flexible_time(const std::optional<FlexibleTime>& time, const Occurrence& reference, StartOrEnd side,
                               Date day) {
  if (time) {
    if (const auto* absolute = std::get_if<AbsoluteTime>(&*time)) return {day, absolute->time};
  }
  const RelativeTime relative = time ? std::get<RelativeTime>(*time) : RelativeTime{};
  const bool from_end = relative.from.value_or(side) == StartOrEnd::End;
  const DateTime& base = from_end && reference.end ? *reference.end : reference.start;
  return base + std::chrono::seconds(relative.offset_seconds);
}

static void transform(const Transform& transform, const Occurrence& reference, Date day, Occurrence& out) {
  using Time = std::optional<FlexibleTime>;
  if (const auto* trigger = std::get_if<Trigger<Time>>(&transform)) {
    out.start = resolve_flexible_time(trigger->at, reference, StartOrEnd::Start, day);
    out.end.reset();
    out.trigger_period_seconds.reset();
    out.trigger_delay_seconds.reset();
    return;
  }
  const auto& interval = std::get<Interval<Time>>(transform);
  out.start = resolve_flexible_time(interval.start, reference, StartOrEnd::Start, day);
  out.end = resolve_flexible_time(interval.end, reference, StartOrEnd::End, day);
  out.trigger_period_seconds = interval.trigger_period_seconds;
  out.trigger_delay_seconds = interval.trigger_delay_seconds;
}

std::expected<const std::vector<Occurrence>*, ApiError> Occurrences::on(Date day, const std::string& schedule_id) {
  if (day != day_) {
    schedules_.clear();
    origins_.clear();
    day_ = day;
  }
  const auto found = configuration_.schedules.find(schedule_id);
  if (found == configuration_.schedules.end()) {
    return std::unexpected(audio_common::resource_id_not_found_error(schedule_id, schedules_resource));
  }
  const auto& [id, schedule] = *found;
  const auto known = schedules_.find(id);
  if (known != schedules_.end() && known->second.done) return &known->second.occurrences;
  if (known != schedules_.end() || chain_.size() == longest_reference_chain) {
    return std::unexpected(recursive_definition_error(id, schedules_resource, chain_));
  }

  Computed& computed = schedules_[id];
  chain_.insert(id);
  std::expected<void, ApiError> added;
  for (auto entry = schedule.entries.begin(); added && entry != schedule.entries.end(); ++entry) {
    added = add_entry({&id, &entry->first, &entry->second, nullptr, nullptr}, computed.occurrences);
  }
  chain_.erase(id);
  if (!added) {
    schedules_.erase(id);
    return std::unexpected(std::move(added.error()));
  }
  computed.done = true;
  return &computed.occurrences;
}

std::expected<void, ApiError> Occurrences::add_entry(const Origin& entry, std::vector<Occurrence>& out) {
  if (!entry.entry->enabled) return {};
  if (entry.entry->if_date) {
    const auto applies = classifier_.date_classification_holds(*entry.entry->if_date, day_);
    if (!applies) return std::unexpected(applies.error());
    if (!*applies) return {};
  }
  if (const auto* relative = std::get_if<RelativeEvents>(&entry.entry->events)) {
    return add_relative(entry, *relative, out);
  }
  return add_absolute(entry, std::get<AbsoluteEvents>(entry.entry->events), out);
}

std::expected<void, ApiError> Occurrences::add_absolute(const Origin& entry, const AbsoluteEvents& events,
                                                        std::vector<Occurrence>& out) {
  if (origins_.size() + events.events.size() > most_occurrences) {
    return std::unexpected(too_many_events_error(*entry.schedule_id, most_occurrences));
  }
  for (const auto& [event_id, event] : events.events) {
    Origin& origin = origins_.emplace_back(entry);
    origin.event_id = &event_id;
    Occurrence& occurrence = out.emplace_back();
    occurrence.origin = &origin;
    if (const auto* trigger = std::get_if<Trigger<TimeOfDay>>(&event)) {
      occurrence.start = {day_, trigger->at};
      continue;
    }
    const auto& interval = std::get<Interval<TimeOfDay>>(event);
    occurrence.start = {day_, interval.start};
    occurrence.end = {day_, interval.end};
    occurrence.trigger_period_seconds = interval.trigger_period_seconds;
    occurrence.trigger_delay_seconds = interval.trigger_delay_seconds;
  }
  return {};
}

std::expected<void, ApiError> Occurrences::add_relative(const Origin& entry, const RelativeEvents& events,
                                                        std::vector<Occurrence>& out) {
  const auto referenced = on(day_, events.relative_to);
  if (!referenced) return std::unexpected(referenced.error());
  if (origins_.size() + (*referenced)->size() > most_occurrences) {
    return std::unexpected(too_many_events_error(*entry.schedule_id, most_occurrences));
  }
  for (const Occurrence& reference : **referenced) {
    Origin& origin = origins_.emplace_back(entry);
    origin.reference = reference.origin;
    Occurrence& occurrence = out.emplace_back(reference);
    occurrence.origin = &origin;
    if (events.transform) transform(*events.transform, reference, day_, occurrence);
  }
  return {};
}

}  // namespace cuecaster::model
