// Whether a configuration that reads without error can be used: references that exist and run in no circle,
// activity ids, intervals and trigger parameters. Called on every new configuration before it is accepted.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "cuecaster/model/configuration.h"

namespace cuecaster::model {

// The first fault among the classifications, then among the schedules, disabled ones included.
// Costs time in proportion to the configuration's size.
std::expected<void, ApiError> validate(const SchedulerConf& configuration);

// One interval's trigger parameters.
std::expected<void, ApiError> validate_event_parameters(std::optional<std::uint32_t> trigger_period_seconds,
                                                        std::optional<std::uint32_t> trigger_delay_seconds,
                                                        std::optional<std::string_view> event_id,
                                                        std::string_view entry_id);

}  // namespace cuecaster::model
