// When a schedule entry happens: at fixed times of day, or relative to the events of another schedule.
// Plain values, owned by the configuration.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>

#include "audio_common/calendar.h"
#include "json/json.h"

namespace cuecaster::model {

using audio_common::TimeOfDay;

enum class StartOrEnd : std::uint8_t { Start, End };
constexpr auto describe(json::As<StartOrEnd>) { return json::names("StartOrEnd", "Start", "End"); }

// A moment relative to the referenced event.
struct RelativeTime {
  std::optional<StartOrEnd> from;  // absent: the event's end for an interval's end, else its start
  std::int32_t offset_seconds = 0;
};
constexpr auto describe(json::As<RelativeTime>) {
  return json::record("RelativeTime", json::closed, json::member("from", &RelativeTime::from),
                      json::member("offsetSeconds", &RelativeTime::offset_seconds, json::defaulted));
}

struct AbsoluteTime {
  TimeOfDay time;  // on the computed date, whatever the referenced event's
};
constexpr auto describe(json::As<AbsoluteTime>) {
  return json::variant_record("FlexibleTime::AbsoluteTime", json::open, json::member("time", &AbsoluteTime::time));
}

struct FlexibleTime : std::variant<RelativeTime, AbsoluteTime> {
  using FlexibleTime::variant::variant;
};
constexpr auto describe(json::As<FlexibleTime>) {
  return json::choice<FlexibleTime>("FlexibleTime", json::external, "RelativeTime", "AbsoluteTime");
}

template <class Time>
struct Trigger {
  Time at{};
};
template <class Time>
constexpr auto describe(json::As<Trigger<Time>>) {
  return json::variant_record("Event::Trigger", json::closed, json::member("at", &Trigger<Time>::at));
}

template <class Time>
struct Interval {
  Time start{};
  Time end{};
  std::optional<std::uint32_t> trigger_period_seconds;  // also fires a trigger every so often from the start
  std::optional<std::uint32_t> trigger_delay_seconds;   // each later by a random time below this
};
template <class Time>
constexpr auto describe(json::As<Interval<Time>>) {
  using I = Interval<Time>;
  return json::variant_record("Event::Interval", json::closed, json::member("start", &I::start),
                              json::member("end", &I::end),
                              json::member("triggerPeriodSeconds", &I::trigger_period_seconds),
                              json::member("triggerDelaySeconds", &I::trigger_delay_seconds));
}

template <class Time>
struct BasicEvent : std::variant<Trigger<Time>, Interval<Time>> {
  using BasicEvent::variant::variant;
};
template <class Time>
constexpr auto describe(json::As<BasicEvent<Time>>) {
  return json::choice<BasicEvent<Time>>("Event", json::external, "Trigger", "Interval");
}
using Event = BasicEvent<TimeOfDay>;
using Transform = BasicEvent<std::optional<FlexibleTime>>;  // an absent time is the referenced event's own

struct AbsoluteEvents {
  std::map<std::string, Event> events;  // by event id
};
constexpr auto describe(json::As<AbsoluteEvents>) { return json::wrapped(&AbsoluteEvents::events); }

struct RelativeEvents {
  std::string relative_to;  // id of another schedule
  std::optional<Transform> transform;
};
constexpr auto describe(json::As<RelativeEvents>) {
  return json::record("RelativeEvents", json::closed, json::member("relativeTo", &RelativeEvents::relative_to),
                      json::member("transform", &RelativeEvents::transform));
}

struct EntryEvents : std::variant<AbsoluteEvents, RelativeEvents> {
  using EntryEvents::variant::variant;
};
constexpr auto describe(json::As<EntryEvents>) {
  return json::choice<EntryEvents>("EntryEvents", json::external, "AbsoluteEvents", "RelativeEvents");
}

}  // namespace cuecaster::model
