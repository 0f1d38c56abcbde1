#include "cuecaster/engine/server_report.h"

#include <algorithm>
#include <set>

#include "audio_common/report_table.h"
#include "base/files.h"
#include "cuecaster/model/computed_event.h"
#include "cuecaster/model/configuration.h"
#include "cuecaster/model/music_schedule.h"

namespace cuecaster::engine {

using audio_common::ReportTable;
using model::IntermediateEvent;
using model::Schedule;
using Schedules = std::map<std::string, Schedule>;

namespace {

constexpr std::string_view schedules_path = "/configuration/schedules/";
constexpr const char* center_entry = "0";  // the only one of a music schedule from the center

template <class T>
std::expected<T, std::string> read(const std::string& path) {
  const auto text = base::read_file(path);
  if (!text) return std::unexpected(text.error().message());
  auto record = json::read<T>(*text);
  if (!record) return std::unexpected(record.error().message());
  return std::move(*record);
}

std::set<std::string> schedules_for_instance(const Schedules& schedules, std::string_view instance) {
  std::set<std::string> ids;
  for (const auto& [id, schedule] : schedules) {
    const auto is_it = [&](const auto& target) { return target.schedulable_instance == instance; };
    if (std::ranges::any_of(schedule.apply_to, is_it)) ids.insert(id);
  }
  return ids;
}

// The schedule that the event was last defined in; empty when that can't be told.
std::string schedule_of(const IntermediateEvent& event) {
  if (!event.trace || event.trace->empty()) return {};
  std::string_view path = event.trace->back();
  if (!path.starts_with(schedules_path)) return {};
  path.remove_prefix(schedules_path.size());
  return std::string(path.substr(0, path.find('/')));
}

std::string fallback_line(const Schedules& schedules) {
  const auto fallback = schedules.find("fallbackSchedule");
  if (fallback == schedules.end()) return "- Fallback is not used\n";
  const auto entry = fallback->second.entries.find(center_entry);
  const bool is_readable = entry != fallback->second.entries.end() && entry->second.activity_ids &&
                           entry->second.default_index &&
                           *entry->second.default_index < entry->second.activity_ids->size();
  if (!is_readable) return "- Fallback is using unrecognizable format\n";
  const std::string& activity = (*entry->second.activity_ids)[*entry->second.default_index];
  if (activity == "music") return "- Fallback is used and the fallback content is Music library\n";
  return fmt::format("- Fallback is used and the fallback content is a playlist with UUID: {}\n", activity);
}

std::string music_text(const Schedules& schedules, const std::set<std::string>& shown, const ReportTable& music) {
  if (music.empty()) return "The background music schedule is empty\n";
  std::string out = "\nBackground music schedule\n\n" + fallback_line(schedules);
  for (const std::string& id : shown) {
    const bool from_center = schedules.at(id).entries.contains(center_entry);
    out += fmt::format("\n- Information regarding music schedule {}\n  - Schedule is {}\n", id,
                       from_center ? "relative to working hours" : "a custom time schedule");
  }
  return out + "\n" + music.text();
}

std::string agenda_text(const Schedules& schedules, std::vector<IntermediateEvent> events) {
  std::ranges::stable_sort(events, {}, &IntermediateEvent::start);
  const auto announcing = schedules_for_instance(schedules, "announcementPlayer");
  const auto advertising = schedules_for_instance(schedules, "adPlayer");
  const auto playing = schedules_for_instance(schedules, model::main_music_player);
  ReportTable announcements({"UUID", "Day", "Start"});
  ReportTable advertisements({"ID", "Day", "Start", "End", "Minutes between ad clips"});
  ReportTable music({"ID", "Day", "Start", "End"});
  std::set<std::string> music_schedules;
  for (const IntermediateEvent& event : events) {
    const std::string schedule = schedule_of(event);
    if (!event.activity_ids || schedule.empty()) continue;
    const bool has_default = event.default_index && *event.default_index < event.activity_ids->size();
    const std::string activity = has_default ? (*event.activity_ids)[*event.default_index] : "No default";
    const std::string day = text(event.start.date.weekday()), start = text(event.start.time);
    const std::string end = event.end ? text(event.end->time) : "";
    const std::string minutes = event.trigger_period_seconds ? std::to_string(*event.trigger_period_seconds / 60) : "";
    if (announcing.contains(schedule)) announcements.add({activity, day, start});
    if (advertising.contains(schedule)) advertisements.add({activity, day, start, end, minutes});
    if (!playing.contains(schedule)) continue;
    music.add({activity, day, start, end});
    music_schedules.insert(schedule);
  }
  return (announcements.empty() ? "The announcement schedule is empty\n"
                                : "Announcements schedule\n\n" + announcements.text()) +
         (advertisements.empty() ? "The advertisement schedule is empty\n"
                                 : "\nAdvertisement schedule\n\n" + advertisements.text()) +
         music_text(schedules, music_schedules, music);
}

std::string opening_hours_text(const Schedules& schedules) {
  const auto hours = schedules.find(std::string(model::working_hours_schedule));
  if (hours == schedules.end()) return "No opening hours configured\n";
  ReportTable table({"Day", "Start", "End", "Enabled"});
  for (int day = 0; day < 7; ++day) {
    const std::string name(audio_common::long_name(audio_common::Weekday(day)));
    const auto entry = hours->second.entries.find(name);
    if (entry == hours->second.entries.end()) continue;
    const auto* absolute = std::get_if<model::AbsoluteEvents>(&entry->second.events);
    if (!absolute) continue;
    for (const auto& [id, event] : absolute->events) {
      const auto* interval = std::get_if<model::Interval<audio_common::TimeOfDay>>(&event);
      if (!interval) continue;
      table.add({name, text(interval->start), text(interval->end), entry->second.enabled ? "true" : "false"});
      break;
    }
  }
  return table.text();
}

}  // namespace

std::string server_report(const std::string& configuration_file, const std::string& agenda_file) {
  const auto file = read<model::SchedulerConfigFile>(configuration_file);
  if (!file) {
    return "\n----- Cuecaster -----\n\n"
           "Something went wrong reading configuration file, an audio site might not have been created\n";
  }
  const Schedules& schedules = file->scheduler_config.schedules;
  auto events = read<std::vector<IntermediateEvent>>(agenda_file);
  return "\n----- Cuecaster agenda -----\n\n" +
         (events ? agenda_text(schedules, std::move(*events))
                 : fmt::format("Something went wrong reading the agenda file: {}\n", events.error())) +
         "\n----- Cuecaster opening hours -----\n\n" + opening_hours_text(schedules) +
         "\n----- Cuecaster configuration -----\n\n" + json::pretty(file->scheduler_config) + "\n";
}

}  // namespace cuecaster::engine
