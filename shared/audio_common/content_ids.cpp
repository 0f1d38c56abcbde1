#include "audio_common/content_ids.h"

#include <fmt/format.h>

#include "base/text.h"

namespace audio_common {

namespace {

struct Reserved {
  std::string_view name;
  TracklistId id;
};
constexpr Reserved reserved[] = {
    {"music", music_tracklist},
    {"announcements", announcements_tracklist},
    {"advertisements", advertisements_tracklist},
};

}  // namespace

std::expected<TracklistId, std::string> parse_tracklist_id(std::string_view text) {
  for (const Reserved& tracklist : reserved)
    if (text == tracklist.name) return tracklist.id;
  const auto uuid = parse_uuid(text);
  if (uuid) return TracklistId{*uuid};
  return std::unexpected(
      "TracklistId was not one of the special allowed \"music\", \"announcements\" or \"advertisements\". "
      "It also was not a valid UUID: " +
      uuid.error().debug_text());
}

std::string text(const TracklistId& id) {
  for (const Reserved& tracklist : reserved)
    if (id == tracklist.id) return std::string(tracklist.name);
  return text(id.uuid);
}

std::string debug_text(const TrackId& id) { return fmt::format("TrackId({})", text(id.uuid)); }
std::string debug_text(const TracklistId& id) { return fmt::format("TracklistId({})", text(id.uuid)); }
std::string debug_text(const TracklistRowId& id) { return fmt::format("TracklistRowId({})", text(id.uuid)); }
std::string debug_text(const WebRadioId& id) { return fmt::format("WebRadioId({})", text(id.uuid)); }
std::string debug_text(const DizoSourceName& name) {
  return fmt::format("DizoSourceName({})", base::quoted(name.name));
}
std::string debug_text(const ScheduleId& id) { return fmt::format("ScheduleId({})", base::quoted(id.id)); }
std::string debug_text(const ScheduleEntryId& id) { return fmt::format("ScheduleEntryId({})", base::quoted(id.id)); }

}  // namespace audio_common
