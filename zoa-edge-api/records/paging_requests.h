// The bodies that make and change paging sources. Plain values.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/ipv4.h"
#include "audio_common/uuid.h"
#include "json/json.h"
#include "zoa-edge-api/records/sip_payloads.h"
#include "zoa-edge-api/records/site_values.h"

namespace zoa_edge_api {

using audio_common::MulticastAddress;

enum class NamedPrio : std::uint8_t { Highest, Lowest, Automatic };
constexpr auto describe(json::As<NamedPrio>) { return json::names("NamedPrio", "highest", "lowest", "automatic"); }

struct Prio : std::variant<std::int16_t, NamedPrio> {
  using variant::variant;
};
constexpr auto describe(json::As<Prio>) { return json::choice<Prio>("Prio", json::untagged, "Number", "Named"); }

struct DeviceIdOrAuto {
  std::optional<Uuid> id;  // none: the service chooses
};
std::expected<DeviceIdOrAuto, std::string> parse_device_id_or_auto(std::string_view text);
constexpr auto describe(json::As<DeviceIdOrAuto>) {
  return json::text<DeviceIdOrAuto>("a string", parse_device_id_or_auto, [](const DeviceIdOrAuto& device) {
    return device.id ? text(*device.id) : std::string("auto");
  });
}

struct Destinations {
  std::vector<Uuid> physical_zones, devices;

  bool operator==(const Destinations&) const = default;
};
constexpr auto describe(json::As<Destinations>) {
  return json::record("Destinations", json::closed, json::member("physicalZones", &Destinations::physical_zones),
                      json::member("devices", &Destinations::devices));
}

struct ExternalRtpHost {
  std::optional<MulticastAddress> multicast_address;
  std::optional<std::uint16_t> port;
};
constexpr auto describe(json::As<ExternalRtpHost>) {
  using T = ExternalRtpHost;
  return json::record("ExternalRtpHost", json::closed, json::member("multicastAddress", &T::multicast_address),
                      json::member("port", &T::port));
}

// A creation

// The options of all kinds; each kind reads those that it has.
struct CreateOptions {
  std::optional<CreateSip> sip;
  std::optional<Destinations> destinations;
  std::optional<ExternalRtpHost> external_rtp_host;
  Uuid named_device;              // of the kinds that must name one
  DeviceIdOrAuto device_or_auto;  // of those that may leave the choice
};
template <PagingSourceType kind>
struct CreateOptionsOf : CreateOptions {
  static constexpr PagingSourceType type = kind;
};
template <PagingSourceType kind>
constexpr auto describe(json::As<CreateOptionsOf<kind>>) {
  using enum PagingSourceType;
  const json::Field sip = json::member("sip", &CreateOptions::sip);
  const json::Field destinations = json::member("destinations", &CreateOptions::destinations);
  const json::Field host = json::member("externalRtpHost", &CreateOptions::external_rtp_host);
  const json::Field device = json::member("deviceId", &CreateOptions::named_device);
  const json::Field device_or_auto = json::member("deviceId", &CreateOptions::device_or_auto);
  const auto options = [](std::string_view name, auto... fields) {
    return json::variant_record(name, json::closed, fields...);
  };
  if constexpr (kind == SipTalkback) {
    return options("PagingSourceCreateTypeProperties::SipTalkback", sip, device);
  } else if constexpr (kind == SipPaging) {
    return options("PagingSourceCreateTypeProperties::SipPaging", sip, destinations, device_or_auto);
  } else if constexpr (kind == QuirnTalkback) {
    return options("PagingSourceCreateTypeProperties::QuirnTalkback", device);
  } else if constexpr (kind == QuirnPaging) {
    return options("PagingSourceCreateTypeProperties::QuirnPaging", destinations, device_or_auto);
  } else if constexpr (kind == QuirnMediaClip) {
    return options("PagingSourceCreateTypeProperties::QuirnMediaClip", destinations, device);
  } else if constexpr (kind == LineIn) {
    return options("PagingSourceCreateTypeProperties::LineIn", destinations, device);
  } else {
    return options("PagingSourceCreateTypeProperties::ExternalRtp", destinations, host);
  }
}

struct PagingSourceCreateTypeProperties
    : std::variant<CreateOptionsOf<PagingSourceType::SipTalkback>, CreateOptionsOf<PagingSourceType::SipPaging>,
                   CreateOptionsOf<PagingSourceType::QuirnTalkback>, CreateOptionsOf<PagingSourceType::QuirnPaging>,
                   CreateOptionsOf<PagingSourceType::QuirnMediaClip>, CreateOptionsOf<PagingSourceType::LineIn>,
                   CreateOptionsOf<PagingSourceType::ExternalRtp>> {
  using variant::variant;

  PagingSourceType type() const;
  const CreateOptions& options() const;
  std::optional<Uuid> device_id() const;  // none for "auto", and for an external stream
};
constexpr auto describe(json::As<PagingSourceCreateTypeProperties>) {
  return json::choice<PagingSourceCreateTypeProperties>(
      "PagingSourceCreateTypeProperties", json::adjacent("type", "options"), "sipTalkback", "sipPaging",
      "quirnTalkback", "quirnPaging", "quirnMediaClip", "lineIn", "externalRtp");
}

struct PagingSourceCreateProperties {
  std::optional<std::string> owner;
  Prio prio;
  std::optional<std::string> nice_name;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  PagingSourceCreateTypeProperties kind;
};
constexpr auto describe(json::As<PagingSourceCreateProperties>) {
  using T = PagingSourceCreateProperties;
  using json::member;
  return json::record("PagingSourceCreateProperties", json::closed,  //
                      member("owner", &T::owner), member("prio", &T::prio), member("niceName", &T::nice_name),
                      member("soundProfile", &T::sound_profile), member("latency", &T::latency),
                      member("gainOffset", &T::gain_offset), json::flattened(&T::kind));
}

// An update. Written, it has the members that were given and no secrets: that is how it is announced.

struct UpdateDestinations {
  std::optional<std::vector<Uuid>> physical_zones, devices;
};
constexpr auto describe(json::As<UpdateDestinations>) {
  using T = UpdateDestinations;
  return json::record("UpdateDestinations", json::closed,
                      json::member("physicalZones", &T::physical_zones, json::omitted),
                      json::member("devices", &T::devices, json::omitted));
}

struct UpdateExternalRtpHost {
  std::optional<MulticastAddress> multicast_address;
  std::optional<std::uint16_t> port;
};
constexpr auto describe(json::As<UpdateExternalRtpHost>) {
  using T = UpdateExternalRtpHost;
  return json::record("UpdateExternalRtpHost", json::closed,
                      json::member("multicastAddress", &T::multicast_address, json::omitted),
                      json::member("port", &T::port, json::omitted));
}

struct PagingSourceUpdateOption {
  std::optional<UpdateDestinations> destinations;
  std::optional<SipUpdateProperties> sip;
  std::optional<UpdateExternalRtpHost> external_rtp_host;
  std::optional<Uuid> device_id;
};
constexpr auto describe(json::As<PagingSourceUpdateOption>) {
  using T = PagingSourceUpdateOption;
  using json::member, json::omitted;
  return json::record("PagingSourceUpdateOption", json::closed,  //
                      member("destinations", &T::destinations, omitted), member("sip", &T::sip, omitted),
                      member("externalRtpHost", &T::external_rtp_host, omitted),
                      member("deviceId", &T::device_id, omitted));
}

struct PagingSourceUpdateProperties {
  std::optional<Prio> prio;
  std::optional<std::string> nice_name;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  std::optional<PagingSourceUpdateOption> options;
};
constexpr auto describe(json::As<PagingSourceUpdateProperties>) {
  using T = PagingSourceUpdateProperties;
  using json::member, json::omitted;
  return json::record("PagingSourceUpdateProperties", json::closed,  //
                      member("prio", &T::prio, omitted), member("niceName", &T::nice_name, omitted),
                      member("soundProfile", &T::sound_profile, omitted), member("latency", &T::latency, omitted),
                      member("gainOffset", &T::gain_offset, omitted), member("options", &T::options, omitted));
}

// What the setting "default" stands for: the body of a change of the collection, and its stored row.
struct PagingSourceCollectionData {
  std::optional<SoundProfile> default_sound_profile;
  std::optional<Latency> default_latency;

  bool operator==(const PagingSourceCollectionData&) const = default;
};
constexpr auto describe(json::As<PagingSourceCollectionData>) {
  using T = PagingSourceCollectionData;
  return json::record("PagingSourceCollectionData", json::closed,
                      json::member("defaultSoundProfile", &T::default_sound_profile),
                      json::member("defaultLatency", &T::default_latency));
}
inline constexpr PagingSourceCollectionData built_in_defaults{SoundProfile::SpeechClarity, Latency::Low};

}  // namespace zoa_edge_api
