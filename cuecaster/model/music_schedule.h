// The center's request for a site's background music, and the schedule that it becomes.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "cuecaster/model/configuration.h"
#include "json/json.h"

namespace cuecaster::model {

inline constexpr std::string_view center_owner = "ZOACenter";
inline constexpr std::string_view working_hours_schedule = "workingHours";
// The two targets of every center music schedule.
inline constexpr std::string_view content_service = "trackvault";
inline constexpr std::string_view main_music_player = "mainMusicPlayer";
inline constexpr std::string_view music_state_service = "zuzov-idiz";
inline constexpr std::string_view music_state_id = "860b3050-7354-52a0-a47b-82dd500f558a";

// Music during the working hours, its start and end moved by whole minutes.
struct MusicSchedule {
  std::string id;  // of the schedule that it becomes
  std::string nice_name;
  std::vector<std::string> activity_ids;
  std::optional<json::Index> default_index;
  std::int32_t offset_start_minutes = 0;  // negative: before the working hours begin
  std::int32_t offset_end_minutes = 0;
  std::optional<bool> enabled;  // absent: as the schedule of this id was before
};
constexpr auto describe(json::As<MusicSchedule>) {
  using M = MusicSchedule;
  return json::record("MusicSchedule", json::closed, json::member("id", &M::id),
                      json::member("niceName", &M::nice_name), json::member("activityIds", &M::activity_ids),
                      json::member("defaultIndex", &M::default_index),
                      json::member("offsetStartMinutes", &M::offset_start_minutes),
                      json::member("offsetEndMinutes", &M::offset_end_minutes), json::member("enabled", &M::enabled));
}

struct SetMusicScheduleRequest {
  std::uint32_t sequence_number = 0;  // the one stored with the configuration marks a repetition
  std::optional<MusicSchedule> music_schedule;
};
constexpr auto describe(json::As<SetMusicScheduleRequest>) {
  using R = SetMusicScheduleRequest;
  return json::record("SetMusicScheduleRequest", json::closed, json::member("sequenceNumber", &R::sequence_number),
                      json::member("musicSchedule", &R::music_schedule));
}

// The configuration's form of it. Fails with IntegerOutOfRange for "offsetStartMinutes" or
// "offsetEndMinutes" when the offset in seconds does not fit a relative time.
std::expected<Schedule, ApiError> schedule_from(const MusicSchedule& music, bool enabled);

// What the volume controller's channel button sends.
struct IncomingMusicIndex {
  std::optional<std::uint64_t> activity_index;
};
constexpr auto describe(json::As<IncomingMusicIndex>) {
  return json::record("IncomingMusicIndex", json::open,
                      json::member("activityIndex", &IncomingMusicIndex::activity_index));
}

}  // namespace cuecaster::model
