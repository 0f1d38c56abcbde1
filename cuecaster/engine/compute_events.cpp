#include "cuecaster/engine/compute_events.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <fmt/ranges.h>
#include <unistd.h>

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "base/file_descriptor.h"
#include "base/files.h"
#include "base/text.h"

namespace cuecaster::engine {

namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "cuecaster::cuecaster_context";

std::expected<Date, ApiError> parse_day(const std::string& text, Date today) {
  if (text == "today") return today;
  const auto date = audio_common::parse_date(text);
  if (!date) {
    return std::unexpected(audio_common::path_parameter_parse_error(text, "a date YYYY-MM-DD or the string today"));
  }
  return *date;
}

}  // namespace

std::expected<std::vector<model::IntermediateEvent>, ApiError> compute_events(const model::SchedulerConf& configuration,
                                                                              Date today, const ComputeQuery& query,
                                                                              bool strict) {
  const auto first = parse_day(query.date, today);
  if (!first) return std::unexpected(first.error());
  const auto ids = base::split(query.schedule_ids, ',');
  if (query.days < 1 || query.days > 31) {
    return std::unexpected(audio_common::integer_out_of_range_error("number_of_days", query.days, 1, 31));
  }
  if (ids.size() > 10) {
    const auto count = static_cast<std::int64_t>(ids.size());
    return std::unexpected(audio_common::integer_out_of_range_error("scheduleIds.length", count, 1, 10));
  }

  model::ComputeContext context(configuration);
  std::vector<model::IntermediateEvent> events;
  for (const std::string_view piece : ids) {
    const std::string id(piece);
    for (std::uint32_t day = 0; day < query.days; ++day) {
      const auto computed = context.compute_schedule_events(*first + std::chrono::days(day), id, events);
      if (computed) continue;
      if (strict) return std::unexpected(computed.error());
      break;
    }
  }
  return events;
}

std::expected<Notification, ApiError> compute_subscription_notification(const CuecasterContext& context,
                                                                        const ComputeQuery& query, bool strict) {
  const Date today = audio_common::local_now(context.clock).date;
  const auto events = compute_events(context.configuration(), today, query, strict);
  if (!events) {
    log::error("cuecaster::scheduler_monitor", "Error for subscription: {}", audio_common::debug_text(events.error()));
    return std::unexpected(events.error());
  }
  return Notification{
      fmt::format("compute/schedules/{}/date/{}/days/{}/events", query.schedule_ids, query.date, query.days),
      std::make_shared<const json::Value>(json::value(*events))};
}

void write_agenda(const model::SchedulerConf& configuration, Date today, const std::string& path) {
  std::vector<std::string_view> enabled;
  for (const auto& [id, schedule] : configuration.schedules)
    if (schedule.enabled) enabled.push_back(id);
  const Date sunday = today - std::chrono::days(static_cast<int>(today.weekday()) + 1);
  const auto events =
      compute_events(configuration, today, {fmt::format("{}", fmt::join(enabled, ",")), text(sunday), 7}, false);
  if (!events) {
    log::warn(
        log_target,
        "failed to compute schedules for server report agenda, probably too many schedules, agenda will be empty");
    ::unlink(path.c_str());
    return;
  }
  const base::FileDescriptor file(::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  if (!file) {
    log::warn(log_target, "Failed to create file {}, error: {}", path, std::strerror(errno));
  } else if (const auto written = base::write_all(file.get(), json::sorted_compact(*events)); !written) {
    log::warn(log_target, "Failed to write to {}, error: {}", path, written.error().message());
  }
}

}  // namespace cuecaster::engine
