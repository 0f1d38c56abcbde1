// What a computation yields: events for the engine to carry out, and events for people to look at.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "audio_common/calendar.h"
#include "cuecaster/model/configuration.h"
#include "json/json.h"

namespace cuecaster::model {

using audio_common::DateTime;

// What all events of one schedule entry share. It outlives the configuration that it was copied from.
struct EventSource {
  std::vector<std::string> activity_ids;
  std::optional<std::uint64_t> default_index;  // may lie beyond activity_ids
  std::string schedule_id;
  std::string schedule_entry_id;
  std::string owner;
  std::set<ApplyTo> apply_to;

  // The activity that triggers name. Without one the entry has no triggers.
  bool has_action() const { return default_index && *default_index < activity_ids.size(); }
  const std::string& action() const { return activity_ids[*default_index]; }
};

// One thing to do at one moment. Copies share their source.
struct ComputedEvent {
  enum class Kind : std::uint8_t { IntervalEnd, IntervalStart, Trigger };

  DateTime time;
  Kind kind = Kind::Trigger;
  std::shared_ptr<const EventSource> source;  // never null

  // The order in which events are carried out: by time; at one instant ends before starts before triggers;
  // then by activities, default index, schedule, entry and owner. The targets take no part.
  std::weak_ordering operator<=>(const ComputedEvent& other) const;
  bool operator==(const ComputedEvent& other) const { return (*this <=> other) == 0; }
};

// The order of two events of one kind that fall on one instant.
std::weak_ordering order_within(ComputedEvent::Kind kind, const EventSource& a, const EventSource& b);

// One event of a schedule on a day, as the compute resource serves it and the agenda file keeps it:
// there as a value tree (json::value, json::sorted_compact).
struct IntermediateEvent {
  std::optional<std::string> schedule_entry_id;  // accepted when read; a computed event leaves it out
  DateTime start;
  std::optional<DateTime> end;  // absent for a trigger
  std::optional<std::uint32_t> trigger_period_seconds;
  std::optional<std::uint32_t> trigger_delay_seconds;
  std::optional<std::vector<std::string>> activity_ids;
  std::optional<std::uint64_t> default_index;
  std::optional<std::vector<std::string>> trace;  // paths in the configuration, from the first definition on
  std::optional<DateTime> actual_start;           // cut to the computed day
  std::optional<DateTime> actual_end;
};
constexpr auto describe(json::As<IntermediateEvent>) {
  using E = IntermediateEvent;
  return json::record(
      "IntermediateEvent", json::closed, json::member("scheduleEntryId", &E::schedule_entry_id, json::omitted),
      json::member("start", &E::start), json::member("end", &E::end),
      json::member("triggerPeriodSeconds", &E::trigger_period_seconds),
      json::member("triggerDelaySeconds", &E::trigger_delay_seconds), json::member("activityIds", &E::activity_ids),
      json::member("defaultIndex", &E::default_index), json::member("trace", &E::trace),
      json::member("actualStart", &E::actual_start), json::member("actualEnd", &E::actual_end));
}

}  // namespace cuecaster::model
