// The API errors that only the engine gives, beside those of the model and audio_common.
#pragma once

#include <string_view>

#include "audio_common/api_error.h"

namespace cuecaster::engine {

using audio_common::ApiError;

ApiError no_ongoing_interval_error();
ApiError too_many_subscriptions_error();
ApiError failed_to_determine_unique_apply_to_instance_error(std::string_view schedule_id);

}  // namespace cuecaster::engine
