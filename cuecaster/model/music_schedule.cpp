#include "cuecaster/model/music_schedule.h"

#include <limits>

namespace cuecaster::model {

static std::expected<FlexibleTime, ApiError> moved_by(std::int32_t minutes, std::string_view field) {
  constexpr std::int32_t most = std::numeric_limits<std::int32_t>::max() / 60;
  if (minutes < -most || minutes > most) {
    return std::unexpected(audio_common::integer_out_of_range_error(field, minutes, -most, most));
  }
  return RelativeTime{std::nullopt, minutes * 60};
}

std::expected<Schedule, ApiError> schedule_from(const MusicSchedule& music, bool enabled) {
  const auto start = moved_by(music.offset_start_minutes, "offsetStartMinutes");
  if (!start) return std::unexpected(start.error());
  const auto end = moved_by(music.offset_end_minutes, "offsetEndMinutes");
  if (!end) return std::unexpected(end.error());

  ScheduleEntry entry;
  entry.activity_ids = music.activity_ids;
  entry.default_index = music.default_index;
  entry.events = RelativeEvents{std::string(working_hours_schedule),
                                Interval<std::optional<FlexibleTime>>{*start, *end, std::nullopt, std::nullopt}};
  Schedule schedule;
  schedule.nice_name = music.nice_name;
  schedule.owner = center_owner;
  schedule.enabled = enabled;
  schedule.apply_to = {{std::string(content_service), std::string(main_music_player)},
                       {std::string(music_state_service), std::string(music_state_id)}};
  schedule.entries.emplace("0", std::move(entry));
  return schedule;
}

}  // namespace cuecaster::model
