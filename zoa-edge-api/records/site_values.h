// The small types that the site's records, the API's payloads and the rollback checkpoints share. Plain values.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/uuid.h"
#include "json/json.h"

namespace zoa_edge_api {

using audio_common::Uuid;

enum class ReferenceName : std::uint8_t { PhysicalZone, Device, Reference };
constexpr auto describe(json::As<ReferenceName>) {
  return json::names("ReferenceName", "physicalZone", "device", "reference");
}
struct ReferenceType : std::variant<ReferenceName, std::string> {
  using variant::variant;
};
constexpr auto describe(json::As<ReferenceType>) {
  return json::choice<ReferenceType>("ReferenceType", json::untagged, "Name", "Text");
}

// A link to another record of the site. Only ids are ever compared.
struct Reference {
  ReferenceType type = ReferenceName::Reference;
  Uuid id;
};
constexpr auto describe(json::As<Reference>) {
  return json::record("Reference", json::open, json::member("type", &Reference::type),
                      json::member("id", &Reference::id));
}

std::vector<Uuid> collect_record_ids(std::span<const Reference> references);
bool refers_to(std::span<const Reference> references, const Uuid& id);

enum class SoundProfile : std::uint8_t { SpeechNeutral, SpeechClarity, Music, None };
constexpr auto describe(json::As<SoundProfile>) {
  return json::names("SoundProfile", "speechNeutral", "speechClarity", "music", "none");
}
enum class Latency : std::uint8_t { UltraLow, Low, Normal };
constexpr auto describe(json::As<Latency>) { return json::names("Latency", "ultraLow", "low", "normal"); }

// The same values in the same order, and Default: the paging source follows its collection.
enum class SoundProfileSetting : std::uint8_t { SpeechNeutral, SpeechClarity, Music, None, Default };
constexpr auto describe(json::As<SoundProfileSetting>) {
  return json::names("SoundProfileSetting", "speechNeutral", "speechClarity", "music", "none", "default");
}
enum class LatencySetting : std::uint8_t { UltraLow, Low, Normal, Default };
constexpr auto describe(json::As<LatencySetting>) {
  return json::names("LatencySetting", "ultraLow", "low", "normal", "default");
}

enum class PagingSourceType : std::uint8_t {
  LineIn,
  QuirnMediaClip,
  QuirnPaging,
  QuirnTalkback,
  SipTalkback,
  SipPaging,
  ExternalRtp,
};
constexpr auto describe(json::As<PagingSourceType>) {
  return json::names("PagingSourceType", "lineIn", "quirnMediaClip", "quirnPaging", "quirnTalkback", "sipTalkback",
                     "sipPaging", "externalRtp");
}

}  // namespace zoa_edge_api
