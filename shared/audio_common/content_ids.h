// How the system names its content: each identifier is a type of its own, so that none is taken for
// another. They travel as the value that they wrap; three tracklists are reserved and travel by name.
#pragma once

#include <compare>
#include <expected>
#include <functional>
#include <string>
#include <string_view>

#include "audio_common/uuid.h"
#include "json/json.h"

namespace audio_common {

struct TrackId {
  Uuid uuid;
  auto operator<=>(const TrackId&) const = default;
};
struct TracklistId {
  Uuid uuid;
  auto operator<=>(const TracklistId&) const = default;
};
struct TracklistRowId {
  Uuid uuid;
  auto operator<=>(const TracklistRowId&) const = default;
};
struct WebRadioId {
  Uuid uuid;
  auto operator<=>(const WebRadioId&) const = default;
};
struct DizoSourceName {  // how a player process names itself
  std::string name;
  auto operator<=>(const DizoSourceName&) const = default;
};
struct ScheduleId {
  std::string id;
  auto operator<=>(const ScheduleId&) const = default;
};
struct ScheduleEntryId {
  std::string id;
  auto operator<=>(const ScheduleEntryId&) const = default;
};

// The reserved tracklists: named UUIDs, the same on every device.
inline constexpr TracklistId music_tracklist{
    Uuid{{0x6f, 0x2b, 0xa2, 0xae, 0xea, 0x61, 0x51, 0x98, 0xb3, 0x24, 0x1a, 0xc5, 0x09, 0x2b, 0x91, 0xc5}}};
inline constexpr TracklistId announcements_tracklist{
    Uuid{{0xe0, 0xd1, 0xf1, 0x10, 0x3f, 0x66, 0x58, 0x6d, 0xba, 0xea, 0x6b, 0xba, 0x53, 0xf1, 0xcd, 0xea}}};
inline constexpr TracklistId advertisements_tracklist{
    Uuid{{0xd4, 0xdb, 0x5f, 0x33, 0xc7, 0x9e, 0x50, 0xf1, 0x82, 0xec, 0xa8, 0x7b, 0xd0, 0x4d, 0xd7, 0x48}}};

// "music", "announcements", "advertisements" or a UUID in any of its forms.
std::expected<TracklistId, std::string> parse_tracklist_id(std::string_view text);
// The name of a reserved tracklist, else the UUID text.
std::string text(const TracklistId& id);

// For log lines: "TrackId(6f2b...)", "ScheduleId(\"workingHours\")"; a reserved tracklist shows its UUID.
std::string debug_text(const TrackId& id);
std::string debug_text(const TracklistId& id);
std::string debug_text(const TracklistRowId& id);
std::string debug_text(const WebRadioId& id);
std::string debug_text(const DizoSourceName& name);
std::string debug_text(const ScheduleId& id);
std::string debug_text(const ScheduleEntryId& id);

constexpr auto describe(json::As<TrackId>) { return json::wrapped(&TrackId::uuid); }
constexpr auto describe(json::As<TracklistRowId>) { return json::wrapped(&TracklistRowId::uuid); }
constexpr auto describe(json::As<WebRadioId>) { return json::wrapped(&WebRadioId::uuid); }
constexpr auto describe(json::As<TracklistId>) {
  return json::text<TracklistId>("a string", parse_tracklist_id, [](const TracklistId& id) { return text(id); });
}
constexpr auto describe(json::As<DizoSourceName>) { return json::wrapped(&DizoSourceName::name); }
constexpr auto describe(json::As<ScheduleId>) { return json::wrapped(&ScheduleId::id); }
constexpr auto describe(json::As<ScheduleEntryId>) { return json::wrapped(&ScheduleEntryId::id); }

template <class Id>
struct UuidIdHash {
  std::size_t operator()(const Id& id) const { return std::hash<Uuid>()(id.uuid); }
};

}  // namespace audio_common

template <>
struct std::hash<audio_common::TrackId> : audio_common::UuidIdHash<audio_common::TrackId> {};
template <>
struct std::hash<audio_common::TracklistId> : audio_common::UuidIdHash<audio_common::TracklistId> {};
template <>
struct std::hash<audio_common::TracklistRowId> : audio_common::UuidIdHash<audio_common::TracklistRowId> {};
template <>
struct std::hash<audio_common::WebRadioId> : audio_common::UuidIdHash<audio_common::WebRadioId> {};
