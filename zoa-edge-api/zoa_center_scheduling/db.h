// What "db.json" holds: every schedule that the center has sent, how far it has got, and what was installed for it in
// the content store. Plain values.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

#include "audio_common/content_ids.h"

namespace zoa_edge_api::zoa_center_scheduling {

using audio_common::TracklistId;
using audio_common::Uuid;

// Read as any tracklist id, but written as a UUID also where it is a reserved one.
struct LibraryId : TracklistId {};
constexpr auto describe(json::As<LibraryId>) {
  return json::text<LibraryId>(
      "a string",
      [](std::string_view wire) -> std::expected<LibraryId, std::string> {
        const auto id = audio_common::parse_tracklist_id(wire);
        if (!id) return std::unexpected(id.error());
        return LibraryId{*id};
      },
      [](const LibraryId& id) { return text(id.uuid); });
}

// The playlists and the tracks go with their library.
struct ScheduleData {
  LibraryId library;
  std::vector<Uuid> trigger_actions;
};
constexpr auto describe(json::As<ScheduleData>) {
  return json::record("ScheduleData", json::open, json::member("library", &ScheduleData::library),
                      json::member("trigger_actions", &ScheduleData::trigger_actions));
}

struct Downloading {};
struct Done {};
struct Deleting {};
constexpr auto describe(json::As<Downloading>) {
  return json::variant_record("ScheduleState::Downloading", json::open);
}
constexpr auto describe(json::As<Done>) { return json::variant_record("ScheduleState::Done", json::open); }
constexpr auto describe(json::As<Deleting>) { return json::variant_record("ScheduleState::Deleting", json::open); }

struct ScheduleState : std::variant<Downloading, Done, Deleting> {
  using variant::variant;
  bool is_done() const { return std::holds_alternative<Done>(*this); }
};
constexpr auto describe(json::As<ScheduleState>) {
  return json::choice<ScheduleState>("ScheduleState", json::external, "Downloading", "Done", "Deleting");
}

class ScheduleHandle;

struct ScheduleEntry {
  std::optional<ScheduleData> schedule;  // there before anything is installed
  ScheduleState state;
  std::shared_ptr<ScheduleHandle> handle;  // in memory only
};
constexpr auto describe(json::As<ScheduleEntry>) {
  return json::record("ScheduleEntry", json::open, json::member("schedule", &ScheduleEntry::schedule),
                      json::member("state", &ScheduleEntry::state));
}

struct Db {
  std::uint32_t version = 1;  // kept as read and written back
  std::map<Uuid, ScheduleEntry> schedules;
};
constexpr auto describe(json::As<Db>) {
  return json::record("Db", json::open, json::member("version", &Db::version),
                      json::member("schedules", &Db::schedules));
}

}  // namespace zoa_edge_api::zoa_center_scheduling
