// What differs between the seven kinds of paging source, in one table.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>

#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

struct PagingTraits {
  bool talkback = false;  // full duplex, and plays on its own device only: it takes no "destinations"
  bool input = false;     // takes the device's one audio input
  bool sip = false;       // takes "sip"
  bool external = false;  // has no device, and takes "externalRtpHost"
};

struct PagingKind {
  PagingSourceType type;
  std::string_view display_name;      // in error texts
  std::string_view site_source_type;  // of the device's source that it plays
  std::string_view session_type;
  // Of the selection that plays that source on the device's own sink while no paging source has it.
  std::optional<std::int16_t> local_prio;
  PagingTraits is;

  constexpr bool shows_input_enabled() const { return is.sip || type == PagingSourceType::LineIn; }
};

inline constexpr std::array<PagingKind, 7> paging_kinds{{
    {PagingSourceType::LineIn, "LineIn", "HardwareAudioInput0", "lineIn", {}, {.input = true}},
    {PagingSourceType::QuirnMediaClip, "QuirnMediaClip", "QUIRNMediaClip", "quirnMediaClip", 4001, {}},
    {PagingSourceType::QuirnPaging, "QuirnPaging", "QUIRNAudio", "quirnOneWay", 4002, {}},
    {PagingSourceType::QuirnTalkback,
     "QuirnTalkback",
     "QUIRNAudio",
     "quirnTwoWay",
     4002,
     {.talkback = true, .input = true}},
    {PagingSourceType::SipTalkback,
     "SipTalkback",
     "SIP",
     "sipTwoWay",
     4000,
     {.talkback = true, .input = true, .sip = true}},
    {PagingSourceType::SipPaging, "SipPaging", "SIP", "sipOneWay", 4000, {.sip = true}},
    {PagingSourceType::ExternalRtp, "ExternalRtp", "externalSource", "externalRtp", {}, {.external = true}},
}};

constexpr const PagingKind& kind_of(PagingSourceType type) { return paging_kinds[std::to_underlying(type)]; }

// Whether one device can carry both: they must not need the same input, nor the same source.
constexpr bool is_compatible_with(PagingSourceType one, PagingSourceType other) {
  const PagingKind &a = kind_of(one), &b = kind_of(other);
  return a.is.external || !((a.is.input && b.is.input) || a.site_source_type == b.site_source_type);
}

// The kind that plays a device's source of that type.
constexpr std::optional<PagingSourceType> from_site_source_type(bool talkback, std::string_view site_source_type) {
  for (const PagingKind& kind : paging_kinds) {
    if (!kind.is.external && kind.is.talkback == talkback && kind.site_source_type == site_source_type)
      return kind.type;
  }
  return std::nullopt;
}

}  // namespace zoa_edge_api
