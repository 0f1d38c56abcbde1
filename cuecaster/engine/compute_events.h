// The computed events that people look at: over the API, as subscriptions, and in the server report's agenda.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "cuecaster/engine/context.h"

namespace cuecaster::engine {

// Not strict: a schedule that can't be computed is left out from the day of its failure on.
std::expected<std::vector<model::IntermediateEvent>, ApiError> compute_events(const model::SchedulerConf& configuration,
                                                                              Date today, const ComputeQuery& query,
                                                                              bool strict);

// The same as a client is told it; a failure is logged.
std::expected<Notification, ApiError> compute_subscription_notification(const CuecasterContext& context,
                                                                        const ComputeQuery& query, bool strict);

inline const std::string agenda_file = "/var/run/cuecaster/server-report-files/agenda.json";

// This week, from the Sunday before it, as the server report shows it. Failures are logged.
void write_agenda(const model::SchedulerConf& configuration, Date today, const std::string& path = agenda_file);

}  // namespace cuecaster::engine
