#include "cuecaster/model/errors.h"

#include <fmt/ranges.h>
#include <vector>

namespace cuecaster::model {

using audio_common::ApiErrorKind;

ApiError recursive_definition_error(std::string_view id, std::string_view resource,
                                    const std::set<std::string_view>& keys_visited) {
  std::vector<std::string> quoted;
  for (const std::string_view key : keys_visited) quoted.push_back(json::compact(std::string(key)));
  return {ApiErrorKind::InvalidState,
          "RecursiveDefinition",
          fmt::format("Recusion at id {}, keys visited: {{{}}} in resource {}.", id, fmt::join(quoted, ", "), resource),
          {}};
}

ApiError interval_end_time_before_start_time_error() {
  return {ApiErrorKind::InvalidState,
          "IntervalEndTimeBeforeStartTime",
          "Context validation failed because a schedule has an interval that has a computed end time that is before "
          "the computed start time. This is not allowed.",
          {}};
}

ApiError invalid_activity_id_error() {
  return {ApiErrorKind::InvalidParameters, "InvalidActivityId", "activityId must not be empty.", {}};
}

ApiError invalid_event_parameter_error(std::string_view parameter, std::optional<std::string_view> event_id,
                                       std::string_view entry_id) {
  const std::string event = event_id ? fmt::format("The event {}", *event_id) : "An event";
  return {ApiErrorKind::InvalidParameters,
          "InvalidEventParameter",
          fmt::format("{} in schedule entry {} contains an invalid parameter {}.", event, entry_id, parameter),
          {}};
}

ApiError too_many_events_error(std::string_view schedule_id, std::size_t limit) {
  return {ApiErrorKind::InvalidParameters,
          std::string(too_many_events),
          fmt::format("With schedule {} there are more than {} events to compute.", schedule_id, limit),
          {}};
}

}  // namespace cuecaster::model
