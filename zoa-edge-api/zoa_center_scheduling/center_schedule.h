// The document in which the center describes one schedule of advertisements or announcements: its tracks, its
// playlists, and when they sound. Relative entries count from the site's working hours. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "audio_common/calendar.h"
#include "audio_common/content_ids.h"
#include "cuecaster/model/event.h"
#include "trackvault/tk_shared/tracklist.h"

namespace zoa_edge_api::zoa_center_scheduling {

using audio_common::TimeOfDay;
using audio_common::TrackId;
using audio_common::Uuid;
using audio_common::Weekday;
using RelativeTo = cuecaster::model::StartOrEnd;
using PlaybackOrder = trackvault::tk_shared::TracklistOrder;

enum class CenterScheduleCategory : std::uint8_t { Advertisements, Announcements };
constexpr auto describe(json::As<CenterScheduleCategory>) {
  return json::names("CenterScheduleCategory", "Advertisements", "Announcements");
}

struct Track {
  TrackId track_id;
  std::string filename;
  std::uint64_t size_bytes = 0;
  std::optional<std::string> artist;
  std::optional<std::uint64_t> length_milliseconds;
  std::optional<std::string> title;
};
constexpr auto describe(json::As<Track>) {
  return json::record(
      "Track", json::open, json::member("trackId", &Track::track_id), json::member("filename", &Track::filename),
      json::member("sizeBytes", &Track::size_bytes), json::member("artist", &Track::artist),
      json::member("lengthMilliseconds", &Track::length_milliseconds), json::member("title", &Track::title));
}

struct Library {
  Uuid id;
  std::string nice_name;
  std::vector<Track> tracks;
};
constexpr auto describe(json::As<Library>) {
  return json::record("Library", json::open, json::member("id", &Library::id),
                      json::member("niceName", &Library::nice_name), json::member("tracks", &Library::tracks));
}

struct Playlist {
  std::string nice_name;
  PlaybackOrder playback_order{};
  std::vector<TrackId> track_ids;
};
constexpr auto describe(json::As<Playlist>) {
  return json::record("Playlist", json::open, json::member("niceName", &Playlist::nice_name),
                      json::member("playbackOrder", &Playlist::playback_order),
                      json::member("trackIds", &Playlist::track_ids));
}

struct RelativeOneshotEntry {
  TrackId track_id;
  std::int32_t offset_seconds = 0;
  RelativeTo relative_to{};
  Weekday day_of_the_week{};
};
constexpr auto describe(json::As<RelativeOneshotEntry>) {
  using E = RelativeOneshotEntry;
  return json::record("RelativeOneshotEntry", json::open, json::member("trackId", &E::track_id),
                      json::member("offsetSeconds", &E::offset_seconds), json::member("relativeTo", &E::relative_to),
                      json::member("dayOfTheWeek", &E::day_of_the_week));
}

struct AbsoluteOneshotEntry {
  TrackId track_id;
  TimeOfDay start;
  Weekday day_of_the_week{};
};
constexpr auto describe(json::As<AbsoluteOneshotEntry>) {
  using E = AbsoluteOneshotEntry;
  return json::record("AbsoluteOneshotEntry", json::open, json::member("trackId", &E::track_id),
                      json::member("start", &E::start), json::member("dayOfTheWeek", &E::day_of_the_week));
}

// A slot of some tracks in every period, each later by a random time below the delay.
template <class Time>
struct IntervalEntry {
  Uuid tracklist_id;
  Time start{}, end{};
  std::uint32_t tracks_per_slot = 0;
  Weekday day_of_the_week{};
  std::uint32_t slot_period_seconds = 0;
  std::optional<std::uint32_t> slot_delay_seconds;

  static constexpr auto described(std::string_view name, std::string_view start_key, std::string_view end_key) {
    using E = IntervalEntry;
    return json::record(
        name, json::open, json::member("tracklistId", &E::tracklist_id), json::member(start_key, &E::start),
        json::member(end_key, &E::end), json::member("tracksPerSlot", &E::tracks_per_slot),
        json::member("dayOfTheWeek", &E::day_of_the_week), json::member("slotPeriodSeconds", &E::slot_period_seconds),
        json::member("slotDelaySeconds", &E::slot_delay_seconds, json::defaulted));
  }
};
using AbsoluteIntervalEntry = IntervalEntry<TimeOfDay>;
using RelativeIntervalEntry = IntervalEntry<std::int32_t>;  // seconds after the opening, and after the closing
constexpr auto describe(json::As<AbsoluteIntervalEntry>) {
  return AbsoluteIntervalEntry::described("AbsoluteIntervalEntry", "start", "end");
}
constexpr auto describe(json::As<RelativeIntervalEntry>) {
  return RelativeIntervalEntry::described("RelativeIntervalEntry", "startOffsetSeconds", "endOffsetSeconds");
}

struct CenterSchedule {
  Uuid id;
  std::string nice_name;
  CenterScheduleCategory category{};
  std::vector<RelativeOneshotEntry> relative_oneshot_entries;
  std::vector<RelativeIntervalEntry> relative_interval_entries;
  std::vector<AbsoluteOneshotEntry> absolute_oneshot_entries;
  std::vector<AbsoluteIntervalEntry> absolute_interval_entries;
  Library library;
  std::map<Uuid, Playlist> playlists;
};
constexpr auto describe(json::As<CenterSchedule>) {
  using S = CenterSchedule;
  return json::record("CenterSchedule", json::open, json::member("id", &S::id), json::member("niceName", &S::nice_name),
                      json::member("category", &S::category),
                      json::member("relativeOneshotEntries", &S::relative_oneshot_entries),
                      json::member("relativeIntervalEntries", &S::relative_interval_entries),
                      json::member("absoluteOneshotEntries", &S::absolute_oneshot_entries),
                      json::member("absoluteIntervalEntries", &S::absolute_interval_entries),
                      json::member("library", &S::library), json::member("playlists", &S::playlists));
}

}  // namespace zoa_edge_api::zoa_center_scheduling
