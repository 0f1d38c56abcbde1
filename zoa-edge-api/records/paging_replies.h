// A paging source as clients see it, and as its row keeps it. Plain values; none of them shows a password or a key.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "json/json.h"
#include "zoa-edge-api/records/paging_requests.h"
#include "zoa-edge-api/records/sip_device.h"

namespace zoa_edge_api {

struct CertificateValidity {
  std::string from, until;
};
constexpr auto describe(json::As<CertificateValidity>) {
  return json::record("CertificateValidity", json::open, json::member("from", &CertificateValidity::from),
                      json::member("until", &CertificateValidity::until));
}

struct CertificateReadProperties {
  std::string alias, serial_number;
  CertificateValidity validity;
  std::string sha256_fingerprint;
};
constexpr auto describe(json::As<CertificateReadProperties>) {
  using T = CertificateReadProperties;
  using json::member;
  return json::record("CertificateReadProperties", json::open,  //
                      member("alias", &T::alias), member("serialNumber", &T::serial_number),
                      member("validity", &T::validity), member("sha256Fingerprint", &T::sha256_fingerprint));
}

struct TransportModeReadProperties {
  sip::TransportMode type = sip::TransportMode::Udp;
  std::optional<CertificateReadProperties> client_certificate;
  std::vector<CertificateReadProperties> server_ca_certificates;
  bool media_encryption_enabled = false;
  bool verify_server_certificate = false;
  bool sips_enabled = false;
};
constexpr auto describe(json::As<TransportModeReadProperties>) {
  using T = TransportModeReadProperties;
  using json::member;
  return json::record("TransportModeReadProperties", json::open,  //
                      member("type", &T::type), member("clientCertificate", &T::client_certificate),
                      member("serverCaCertificates", &T::server_ca_certificates),
                      member("mediaEncryptionEnabled", &T::media_encryption_enabled),
                      member("verifyServerCertificate", &T::verify_server_certificate),
                      member("sipsEnabled", &T::sips_enabled));
}

struct SipStatusReadProperties {
  std::int64_t response_code = 0;
  std::string status_text;
};
constexpr auto describe(json::As<SipStatusReadProperties>) {
  using T = SipStatusReadProperties;
  return json::record("SipStatusReadProperties", json::open, json::member("responseCode", &T::response_code),
                      json::member("statusText", &T::status_text));
}

struct SipAccountReadProperties {
  std::string type = "Registered";
  std::optional<bool> is_enabled, is_default, auto_answer_enabled;
  std::optional<std::string> authentication_id;
  std::string user_id;
  std::optional<std::string> caller_id;
  std::string domain_url;
  std::optional<std::string> secondary_domain_url;
  std::string registrar_url;
  std::optional<std::string> secondary_registrar_url;
  std::vector<SipProxy> sip_proxies;
  TransportModeReadProperties transport_mode;
  SipStatusReadProperties status;
};
constexpr auto describe(json::As<SipAccountReadProperties>) {
  using T = SipAccountReadProperties;
  using json::member;
  return json::record(
      "SipAccountReadProperties", json::open,  //
      member("type", &T::type), member("isEnabled", &T::is_enabled), member("isDefault", &T::is_default),
      member("autoAnswerEnabled", &T::auto_answer_enabled), member("authenticationId", &T::authentication_id),
      member("userId", &T::user_id), member("callerId", &T::caller_id), member("domainUrl", &T::domain_url),
      member("secondaryDomainUrl", &T::secondary_domain_url), member("registrarUrl", &T::registrar_url),
      member("secondaryRegistrarUrl", &T::secondary_registrar_url), member("sipProxies", &T::sip_proxies),
      member("transportMode", &T::transport_mode), member("status", &T::status));
}

struct SipOptionsReadProperties : SipAttributeOptions {
  bool sip_enabled = false;
  bool allow_incoming_calls = false;
  std::optional<std::uint16_t> outgoing_call_timeout, incoming_call_timeout;
  std::uint16_t sip_port = 0;
  std::uint16_t sips_port = 0;
  std::optional<std::uint16_t> rtp_start_port;
  bool ice_enabled = false;
  bool turn_enabled = false;
  bool stun_enabled = false;
  std::vector<TurnServer> turn_servers;
  std::vector<std::string> stun_servers, audio_codecs;
};
constexpr auto describe(json::As<SipOptionsReadProperties>) {
  using T = SipOptionsReadProperties;
  using json::member;
  return json::record(
      "SipOptionsReadProperties", json::open,  //
      member("sipEnabled", &T::sip_enabled), member("allowIncomingCalls", &T::allow_incoming_calls),
      member("outgoingCallTimeout", &T::outgoing_call_timeout),
      member("incomingCallTimeout", &T::incoming_call_timeout), member("sipPort", &T::sip_port),
      member("sipsPort", &T::sips_port), member("rtpStartPort", &T::rtp_start_port),
      member("iceEnabled", &T::ice_enabled), member("turnEnabled", &T::turn_enabled),
      member("stunEnabled", &T::stun_enabled), member("turnServers", &T::turn_servers),
      member("stunServers", &T::stun_servers), member("audioCodecs", &T::audio_codecs),
      member("maxCallDuration", &T::max_call_duration), member("audioDirection", &T::audio_direction),
      member("disableTcpSwitch", &T::disable_tcp_switch), member("disableViaRewrite", &T::disable_via_rewrite),
      member("disableContactRewrite", &T::disable_contact_rewrite),
      member("registrationInterval", &T::registration_interval), member("dtmfPayloadType", &T::dtmf_payload_type));
}

// What the device reports, not what was asked for.
struct SipReadProperties {
  std::optional<SipAccountReadProperties> sip_account;
  SipOptionsReadProperties sip_options;
};
constexpr auto describe(json::As<SipReadProperties>) {
  return json::record("SipReadProperties", json::open, json::member("sipAccount", &SipReadProperties::sip_account),
                      json::member("sipOptions", &SipReadProperties::sip_options));
}

// Each kind fills the members that it has.
struct PagingSourceReadOptions {
  std::optional<std::shared_ptr<const SipReadProperties>> sip;  // large, and in no list
  std::optional<Destinations> destinations;
  std::optional<bool> input_enabled;
  std::optional<Uuid> device_id;
  std::optional<ExternalRtpHost> external_rtp_host;
};
constexpr auto describe(json::As<PagingSourceReadOptions>) {
  using T = PagingSourceReadOptions;
  using json::member, json::omitted;
  return json::record("PagingSourceReadOptions", json::open,  //
                      member("sip", &T::sip, omitted), member("destinations", &T::destinations, omitted),
                      member("inputEnabled", &T::input_enabled, omitted), member("deviceId", &T::device_id, omitted),
                      member("externalRtpHost", &T::external_rtp_host, omitted));
}

struct PagingSourceReadProperties {
  Uuid id;
  std::optional<std::string> owner;
  std::optional<std::int16_t> prio;
  std::optional<std::string> nice_name;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  PagingSourceType type{};
  PagingSourceReadOptions options;
  std::optional<bool> active;  // in notifications only
};
constexpr auto describe(json::As<PagingSourceReadProperties>) {
  using T = PagingSourceReadProperties;
  using json::member;
  return json::record("PagingSourceReadProperties", json::open,  //
                      member("id", &T::id), member("owner", &T::owner), member("prio", &T::prio),
                      member("niceName", &T::nice_name), member("soundProfile", &T::sound_profile),
                      member("latency", &T::latency), member("gainOffset", &T::gain_offset), member("type", &T::type),
                      member("options", &T::options), member("active", &T::active, json::omitted));
}

struct PagingSourceCollectionReadProperties {
  std::vector<PagingSourceReadProperties> instances;
  SoundProfile default_sound_profile{};
  Latency default_latency{};
};
constexpr auto describe(json::As<PagingSourceCollectionReadProperties>) {
  using T = PagingSourceCollectionReadProperties;
  return json::record("PagingSourceCollectionReadProperties", json::open, json::member("instances", &T::instances),
                      json::member("defaultSoundProfile", &T::default_sound_profile),
                      json::member("defaultLatency", &T::default_latency));
}

enum class Suitability : std::uint8_t { Recommended, NotRecommended };
constexpr auto describe(json::As<Suitability>) { return json::names("Suitability", "recommended", "notRecommended"); }

// Which kinds a device can still take.
struct AvailableKinds {
  bool line_in, quirn_media_clip, quirn_paging, quirn_talkback, sip_talkback, sip_paging, external_rtp;

  bool operator==(const AvailableKinds&) const = default;
};
constexpr auto describe(json::As<AvailableKinds>) {
  using T = AvailableKinds;
  using json::member;
  return json::record("AvailableKinds", json::open,  //
                      member("lineIn", &T::line_in), member("quirnMediaClip", &T::quirn_media_clip),
                      member("quirnPaging", &T::quirn_paging), member("quirnTalkback", &T::quirn_talkback),
                      member("sipTalkback", &T::sip_talkback), member("sipPaging", &T::sip_paging),
                      member("externalRtp", &T::external_rtp));
}

struct PagingSourceAvailability {
  Uuid id;  // the device's
  std::vector<Uuid> paging_source_ids;
  Suitability intermediary_device_suitability{};
  AvailableKinds paging_source_availability{};
};
constexpr auto describe(json::As<PagingSourceAvailability>) {
  using T = PagingSourceAvailability;
  using json::member;
  return json::record("PagingSourceAvailability", json::open,  //
                      member("id", &T::id), member("pagingSourceIds", &T::paging_source_ids),
                      member("intermediaryDeviceSuitability", &T::intermediary_device_suitability),
                      member("pagingSourceAvailability", &T::paging_source_availability));
}

// What only this service knows of a paging source; the rest is in the site and on its device.
struct PagingSourceDbData {
  std::optional<Uuid> device_id;
  Uuid zone_id;
  std::optional<std::string> sip_acc_id, client_certificate_alias;
  std::vector<std::string> ca_certificate_aliases;
  PagingSourceType source_type{};
  bool use_default_sound_profile = false;
  bool use_default_latency = false;
};
constexpr auto describe(json::As<PagingSourceDbData>) {
  using T = PagingSourceDbData;
  using json::member;
  return json::record(
      "PagingSourceDbData", json::open,  //
      member("device_id", &T::device_id), member("zone_id", &T::zone_id), member("sip_acc_id", &T::sip_acc_id),
      member("client_certificate_alias", &T::client_certificate_alias),
      member("ca_certificate_aliases", &T::ca_certificate_aliases, json::defaulted),
      member("source_type", &T::source_type), member("use_default_sound_profile", &T::use_default_sound_profile),
      member("use_default_latency", &T::use_default_latency));
}

}  // namespace zoa_edge_api
