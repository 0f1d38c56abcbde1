// The records of the site's configuration file, which the leader writes and this service only reads. Plain values.
// Keys that we don't know are skipped: the leader may be newer than we are.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "audio_common/ipv4.h"
#include "zoa-edge-api/records/site_values.h"
#include "zoa-edge-api/records/status.h"

namespace zoa_edge_api {

struct DefaultLocalSourceMapping {
  std::string content_class;
  std::int16_t prio_offset = 0;
  bool enabled = false;
};
constexpr auto describe(json::As<DefaultLocalSourceMapping>) {
  using M = DefaultLocalSourceMapping;
  return json::record("DefaultLocalSourceMapping", json::open, json::member("class", &M::content_class),
                      json::member("prioOffset", &M::prio_offset), json::member("enabled", &M::enabled));
}

struct Site {
  std::string type;
  bool verify_tls_certificates = false;
  bool srtp_enabled = false;
  std::optional<std::string> nice_name;
  bool allow_api_calls_over_external_mqtt = false;
  std::optional<DefaultLocalSourceMapping> default_local_source_mapping;
  Reference leader;
  std::string leader_address, leader_serial_number, api_version;
  Uuid id;
  std::optional<Reference> destination_config;
  std::optional<std::string> owner;
};
constexpr auto describe(json::As<Site>) {
  using json::member;
  return json::record(
      "Site", json::open, member("type", &Site::type), member("verifyTlsCertificates", &Site::verify_tls_certificates),
      member("srtpEnabled", &Site::srtp_enabled), member("niceName", &Site::nice_name),
      member("allowAPICallsOverExternalMQTT", &Site::allow_api_calls_over_external_mqtt),
      member("defaultLocalSourceMapping", &Site::default_local_source_mapping), member("leader", &Site::leader),
      member("leaderAddress", &Site::leader_address), member("leaderSerialNumber", &Site::leader_serial_number),
      member("apiVersion", &Site::api_version), member("id", &Site::id),
      member("destinationConfig", &Site::destination_config), member("owner", &Site::owner));
}

struct Device {
  std::optional<std::string> nice_name;
  Uuid id;
  DeviceStatus status;
};
constexpr auto describe(json::As<Device>) {
  return json::record("Device", json::open, json::member("niceName", &Device::nice_name),
                      json::member("id", &Device::id), json::member("status", &Device::status));
}

enum class ZoneTag : std::uint8_t { Physical, InternalCreated, PagingSource, Calibration };
constexpr auto describe(json::As<ZoneTag>) {
  return json::names("ZoneTag", "physical", "internalCreated", "pagingSource", "calibration");
}
struct Tag : std::variant<ZoneTag, std::string> {
  using variant::variant;
};
constexpr auto describe(json::As<Tag>) { return json::choice<Tag>("Tag", json::untagged, "ZoneTag", "Text"); }

struct Zone {
  std::string type;
  std::vector<Tag> tags;  // a set: only ever asked with has()
  std::optional<std::string> owner, nice_name;
  Uuid id;
  Reference site;
  std::vector<Reference> child_zones, child_sinks, child_devices;
  std::optional<Reference> destination_config;

  bool has(ZoneTag wanted) const {
    return std::ranges::any_of(tags, [&](const Tag& tag) { return tag.index() == 0 && std::get<0>(tag) == wanted; });
  }
  bool uses_config(const Uuid& config) const { return destination_config && destination_config->id == config; }
};
constexpr auto describe(json::As<Zone>) {
  using json::member;
  return json::record("Zone", json::open, member("type", &Zone::type), member("tags", &Zone::tags),
                      member("owner", &Zone::owner), member("niceName", &Zone::nice_name), member("id", &Zone::id),
                      member("site", &Zone::site), member("childZones", &Zone::child_zones),
                      member("childSinks", &Zone::child_sinks), member("childDevices", &Zone::child_devices),
                      member("destinationConfig", &Zone::destination_config));
}

struct Sink {
  std::string type;
  Uuid id;
  std::optional<std::string> nice_name;
  Reference device, site;
  std::optional<std::string> output;
  std::string output_gain;
  std::optional<Reference> destination_config;
};
constexpr auto describe(json::As<Sink>) {
  using json::member;
  return json::record("Sink", json::open, member("type", &Sink::type), member("id", &Sink::id),
                      member("niceName", &Sink::nice_name), member("device", &Sink::device),
                      member("site", &Sink::site), member("output", &Sink::output),
                      member("outputGain", &Sink::output_gain), member("destinationConfig", &Sink::destination_config));
}

struct ActivationSettings {
  std::optional<bool> action_activated;
};
constexpr auto describe(json::As<ActivationSettings>) {
  return json::record("ActivationSettings", json::open,
                      json::member("actionActivated", &ActivationSettings::action_activated));
}

struct Source {
  std::string type;  // "HardwareAudioInput0", "SIP", ...
  std::vector<std::string> tags;
  std::optional<std::string> nice_name, content_class;
  std::optional<Latency> latency;
  bool enabled = false;
  std::optional<double> gain_offset;
  std::optional<SoundProfile> sound_profile;
  bool full_duplex = false;
  std::optional<ActivationSettings> activation_settings;
  Uuid id;
  Reference site, device;
  std::string registered_name;
  std::optional<SourceStatus> status;
  std::uint16_t port = 0;
};
constexpr auto describe(json::As<Source>) {
  using json::member;
  using S = Source;
  return json::record(
      "Source", json::open, member("type", &S::type), member("tags", &S::tags), member("niceName", &S::nice_name),
      member("class", &S::content_class), member("latency", &S::latency), member("enabled", &S::enabled),
      member("gainOffset", &S::gain_offset), member("soundProfile", &S::sound_profile),
      member("fullDuplex", &S::full_duplex), member("activationSettings", &S::activation_settings),
      member("id", &S::id), member("site", &S::site), member("device", &S::device),
      member("registeredName", &S::registered_name), member("status", &S::status), member("port", &S::port));
}

struct ExternalSourceHost {
  std::optional<audio_common::MulticastAddress> address;
  std::optional<std::uint16_t> port;
};
constexpr auto describe(json::As<ExternalSourceHost>) {
  return json::record("ExternalSourceHost", json::open, json::member("address", &ExternalSourceHost::address),
                      json::member("port", &ExternalSourceHost::port));
}
struct ExternalSourceType : std::variant<ExternalSourceHost> {
  using variant::variant;
};
constexpr auto describe(json::As<ExternalSourceType>) {
  return json::choice<ExternalSourceType>("ExternalSourceType", json::internal("type"), "externalRtp");
}

struct ExternalSource {
  std::optional<std::string> nice_name;
  Uuid id;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<SourceStatus> status;
  ExternalSourceType connection;

  const ExternalSourceHost& host() const { return std::get<ExternalSourceHost>(connection); }
};
constexpr auto describe(json::As<ExternalSource>) {
  using json::member;
  using S = ExternalSource;
  return json::record("ExternalSource", json::open, member("niceName", &S::nice_name), member("id", &S::id),
                      member("latency", &S::latency), member("gainOffset", &S::gain_offset),
                      member("soundProfile", &S::sound_profile), member("status", &S::status),
                      json::flattened(&S::connection));
}

struct SourceSelection {
  Uuid id;
  Reference source;  // a source or an external source
  std::optional<std::int16_t> prio;
};
constexpr auto describe(json::As<SourceSelection>) {
  return json::record("SourceSelection", json::open, json::member("id", &SourceSelection::id),
                      json::member("source", &SourceSelection::source), json::member("prio", &SourceSelection::prio));
}

struct SourceSelectionIdAndPrio {
  Uuid id;
  std::int16_t prio = 0;

  bool operator==(const SourceSelectionIdAndPrio&) const = default;
};
constexpr auto describe(json::As<SourceSelectionIdAndPrio>) {
  return json::record("SourceSelectionIdAndPrio", json::open, json::member("id", &SourceSelectionIdAndPrio::id),
                      json::member("prio", &SourceSelectionIdAndPrio::prio));
}

struct DestinationConfig {
  Uuid id;
  std::vector<Reference> source_selections, class_settings;
};
constexpr auto describe(json::As<DestinationConfig>) {
  using C = DestinationConfig;
  return json::record("DestinationConfig", json::open, json::member("id", &C::id),
                      json::member("sourceSelections", &C::source_selections),
                      json::member("classSettings", &C::class_settings));
}

struct ClassSetting {
  Uuid id;
  std::optional<std::string> content_class;
  std::optional<float> gain_offset;  // dB
  std::optional<bool> mute;
  std::optional<float> max_volume;  // dB
};
constexpr auto describe(json::As<ClassSetting>) {
  using json::member;
  using S = ClassSetting;
  return json::record("ClassSetting", json::open, member("id", &S::id), member("class", &S::content_class),
                      member("gainOffset", &S::gain_offset), member("mute", &S::mute),
                      member("maxVolume", &S::max_volume));
}

// The file's public part; every list in the file's order.
struct AudioSiteData {
  std::vector<Site> sites;
  std::vector<Device> devices;
  std::vector<Zone> zones;
  std::vector<Sink> sinks;
  std::vector<Source> sources;
  std::vector<SourceSelection> source_selections;
  std::vector<DestinationConfig> destination_configs;
  std::vector<ExternalSource> external_sources;
  std::vector<ClassSetting> class_settings;
};
constexpr auto describe(json::As<AudioSiteData>) {
  using json::member;
  using D = AudioSiteData;
  return json::record("AudioSiteData", json::open, member("sites", &D::sites), member("devices", &D::devices),
                      member("zones", &D::zones), member("sinks", &D::sinks), member("sources", &D::sources),
                      member("sourceSelections", &D::source_selections),
                      member("destinationConfigs", &D::destination_configs),
                      member("externalSources", &D::external_sources), member("classSettings", &D::class_settings));
}

struct AudioSiteConf {
  AudioSiteData data;
};
constexpr auto describe(json::As<AudioSiteConf>) {
  return json::record("AudioSiteConf", json::open, json::member("public", &AudioSiteConf::data));
}

}  // namespace zoa_edge_api
