#include "zoa-edge-api/zoa_center_scheduling/conversion.h"

#include <fmt/format.h>
#include <unordered_set>

#include "cuecaster/model/music_schedule.h"
#include "trackvault/tk_shared/center_content.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

namespace model = cuecaster::model;
namespace store = trackvault::tk_shared;

// --- checks

template <class Time>
std::optional<std::string> slot_fault(const std::vector<IntervalEntry<Time>>& entries) {
  for (const IntervalEntry<Time>& entry : entries) {
    if (entry.slot_period_seconds == 0) return "slotPeriodSeconds must not be 0";
    if (entry.slot_delay_seconds >= entry.slot_period_seconds) {
      return "slotDelaySeconds must be strictly less than slotPeriodSeconds";
    }
  }
  return std::nullopt;
}

std::optional<std::string> first_fault(const Uuid& requested_id, const CenterSchedule& document) {
  if (document.id != requested_id) {
    return fmt::format("Id in downloaded schedule {} does not match the one from the request {}", text(document.id),
                       text(requested_id));
  }
  if (auto fault = slot_fault(document.relative_interval_entries)) return fault;
  if (auto fault = slot_fault(document.absolute_interval_entries)) return fault;

  std::unordered_set<TrackId> in_library;
  for (const Track& track : document.library.tracks) in_library.insert(track.track_id);
  for (const auto& [id, playlist] : document.playlists) {
    for (const TrackId& track : playlist.track_ids) {
      if (in_library.contains(track)) continue;
      return fmt::format("TrackId {} exists in playlist {} but not in library.", text(track.uuid), playlist.nice_name);
    }
  }
  return std::nullopt;
}

// --- tracks and tracklists

store::CenterContent content_of(const CenterSchedule& document) {
  const TracklistId library_id{document.library.id};
  const store::TagSelection tags{text(library_id)};
  const std::string owner(model::center_owner);
  store::CenterContent content;

  store::Tracklist library{.tags = tags, .library = true, .owner = owner, .nice_name = document.library.nice_name};
  for (const Track& track : document.library.tracks) {
    // The store takes signature and duration from the file.
    content.tracks[track.track_id] = {.filename = track.filename,
                                      .tags = tags,
                                      .size_bytes = track.size_bytes,
                                      .metadata = {.title = track.title, .artist = track.artist},
                                      .duration = track.length_milliseconds.value_or(0)};
    library.rows.push_back({.track_id = track.track_id});
  }
  content.tracklists[library_id] = std::move(library);

  for (const auto& [id, playlist] : document.playlists) {
    store::Tracklist tracklist{
        .tags = tags, .default_order = playlist.playback_order, .owner = owner, .nice_name = playlist.nice_name};
    for (const TrackId& track : playlist.track_ids) tracklist.rows.push_back({.track_id = track});
    content.tracklists[TracklistId{id}] = std::move(tracklist);
  }
  return content;
}

// --- what an entry plays

template <class Time>
store::TriggerActionKind action_of(const IntervalEntry<Time>& entry) {
  return store::PlayTracklist{.id = {entry.tracklist_id}, .number_of_tracks = entry.tracks_per_slot};
}

template <class Oneshot>
store::TriggerActionKind action_of(const Oneshot& entry) {
  return store::InsertRowsParams{.new_rows = {{.track_id = entry.track_id}}, .target = store::Last()};
}

// --- and when

using MovedTime = std::optional<model::FlexibleTime>;

MovedTime moved(std::int32_t seconds, std::optional<RelativeTo> from = {}) {
  return model::RelativeTime{from, seconds};
}

model::EntryEvents around_working_hours(model::Transform transform) {
  return model::RelativeEvents{std::string(model::working_hours_schedule), std::move(transform)};
}

model::EntryEvents only(std::string name, model::Event event) {
  return model::AbsoluteEvents{{{std::move(name), std::move(event)}}};
}

model::EntryEvents events_of(const RelativeIntervalEntry& entry) {
  return around_working_hours(model::Interval<MovedTime>{moved(entry.start), moved(entry.end),
                                                         entry.slot_period_seconds, entry.slot_delay_seconds});
}

model::EntryEvents events_of(const AbsoluteIntervalEntry& entry) {
  return only("onlyOne",
              model::Interval<TimeOfDay>{entry.start, entry.end, entry.slot_period_seconds, entry.slot_delay_seconds});
}

model::EntryEvents events_of(const RelativeOneshotEntry& entry) {
  return around_working_hours(model::Trigger<MovedTime>{moved(entry.offset_seconds, entry.relative_to)});
}

model::EntryEvents events_of(const AbsoluteOneshotEntry& entry) {
  return only("0", model::Trigger<TimeOfDay>{entry.start});
}

std::string player_of(CenterScheduleCategory category) {
  return category == CenterScheduleCategory::Advertisements ? "adPlayer" : "announcementPlayer";
}

}  // namespace

Result<Installation> convert(const Uuid& requested_id, const CenterSchedule& document) {
  if (auto fault = first_fault(requested_id, document)) return fail(Kind::InvalidCenterSchedule, std::move(*fault));

  ScheduleData data{.library = {{document.library.id}}};
  store::CenterContent content = content_of(document);
  model::Schedule schedule{.nice_name = document.nice_name,
                           .owner = std::string(model::center_owner),
                           .apply_to = {{std::string(model::content_service), player_of(document.category)}}};
  const auto add = [&](const auto& entries) {
    for (const auto& entry : entries) {
      const std::string action = text(data.trigger_actions.emplace_back(audio_common::random_uuid()));
      content.trigger_actions[action] = {.client_data = json::Object(), .action = action_of(entry)};
      schedule.entries[text(audio_common::random_uuid())] = {
          .if_date = model::OnDayOfTheWeek{model::Equals<Weekday>{entry.day_of_the_week}},
          .activity_ids = std::vector{action},
          .default_index = 0,
          .events = events_of(entry)};
    }
  };
  add(document.relative_interval_entries);
  add(document.absolute_interval_entries);
  add(document.relative_oneshot_entries);
  add(document.absolute_oneshot_entries);
  return Installation{std::move(data), json::compact(content), json::compact(schedule)};
}

}  // namespace zoa_edge_api::zoa_center_scheduling
