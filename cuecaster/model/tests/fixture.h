// Configurations from JSON, and events as short lines.
#pragma once

#include <gtest/gtest.h>

#include "cuecaster/model/compute.h"

namespace cuecaster::model {

template <class T>
T from_json(std::string_view text) {
  auto record = json::read<T>(text);
  if (!record) ADD_FAILURE() << record.error().message() << "\n" << text;
  return record ? std::move(*record) : T{};
}

// Schedules as {"id": {"entry id": ScheduleEntry}}; all are enabled and owned by "shop".
inline SchedulerConf schedules_of(std::string_view entries_by_schedule, std::string_view classifications = "{}") {
  SchedulerConf configuration;
  configuration.date_classifications = from_json<DateClassifications>(classifications);
  using Entries = std::map<std::string, ScheduleEntry>;
  for (auto& [id, entries] : from_json<std::map<std::string, Entries>>(entries_by_schedule)) {
    configuration.schedules[id] = {id, "shop", true, {}, std::move(entries)};
  }
  return configuration;
}

// "23:30 music on", "23:30 music off", "23:30 gong": the events of `date` in the order in which they are
// carried out, taken off the list.
inline std::string take(std::vector<ComputedEvent>& events, Date date) {
  std::string lines;
  for (; !events.empty() && events.back().time.date <= date; events.pop_back()) {
    const ComputedEvent& event = events.back();
    const bool trigger = event.kind == ComputedEvent::Kind::Trigger;
    const std::string_view verb = trigger ? "" : event.kind == ComputedEvent::Kind::IntervalStart ? " on" : " off";
    lines += fmt::format("{}{:.5} {}{}", lines.empty() ? "" : ", ", text(event.time.time),
                         trigger ? event.source->action() : event.source->activity_ids.front(), verb);
  }
  return lines;
}

}  // namespace cuecaster::model
