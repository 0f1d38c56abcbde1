// The API errors that validating and computing schedules can give, beside audio_common's shared ones.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <string_view>

#include "audio_common/api_error.h"

namespace cuecaster::model {

using audio_common::ApiError;

inline constexpr std::string_view schedules_resource = "schedules";
inline constexpr std::string_view date_classifications_resource = "dateClassifications";

// References may form a chain of this many links. A longer one is refused like a circle:
// chains are followed by recursion. The deepest classifications that can be read need 2 MB of stack with it.
inline constexpr std::size_t longest_reference_chain = 100;

ApiError recursive_definition_error(std::string_view id, std::string_view resource,
                                    const std::set<std::string_view>& keys_visited);
ApiError interval_end_time_before_start_time_error();
ApiError invalid_activity_id_error();
ApiError invalid_event_parameter_error(std::string_view parameter, std::optional<std::string_view> event_id,
                                       std::string_view entry_id);
inline constexpr std::string_view too_many_events = "TooManyEvents";
ApiError too_many_events_error(std::string_view schedule_id, std::size_t limit);

}  // namespace cuecaster::model
