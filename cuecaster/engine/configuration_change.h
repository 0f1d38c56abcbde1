// Changes of the configuration. A change is worked out first, without touching anything; apply_configuration then makes
// it the scheduler's, or refuses it whole.
#pragma once

#include <expected>
#include <string>

#include "cuecaster/engine/context.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

struct ConfigurationChange {
  std::string pointer;  // JSON pointer to what the clients are told about
  model::SchedulerConf configuration;
};

// The center's music takes the place of what the center had sent before, and when it is enabled of all other music.
std::expected<ConfigurationChange, ApiError> set_music_schedule(const model::SchedulerConf& configuration,
                                                                const model::SetMusicScheduleRequest& request);

// Enables the schedule and disables all others that drive the same player.
std::expected<ConfigurationChange, ApiError> enable_schedule_of_type(const model::SchedulerConf& configuration,
                                                                     const std::string& schedule_id);

// Validates, saves, installs and announces the configuration, under the context's lock.
Task<std::expected<void, ApiError>> apply_configuration(CuecasterContext& context, ConfigurationChange change);

}  // namespace cuecaster::engine
