// Rollback checkpoints: each says how to undo one change of a device or of the site, and is stored before that change
// is tried. Plain values. Those of SIP hold passwords.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "json/json.h"
#include "zoa-edge-api/records/paging_requests.h"
#include "zoa-edge-api/records/sip_device.h"
#include "zoa-edge-api/records/site_records.h"

namespace zoa_edge_api {

struct CaCertificate {
  std::string alias;
  std::string certificate;  // PEM
};
constexpr auto describe(json::As<CaCertificate>) {
  return json::record("CaCertificate", json::open, json::member("alias", &CaCertificate::alias),
                      json::member("certificate", &CaCertificate::certificate));
}

struct ExternalSourceRollbackData {
  std::optional<std::uint16_t> port;
  std::optional<MulticastAddress> address;
  std::optional<std::string> nice_name;
  Uuid id;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<SourceStatus> status;
  std::string type = "ExternalSourceRollbackData";  // says nothing to the reader
};
constexpr auto describe(json::As<ExternalSourceRollbackData>) {
  using T = ExternalSourceRollbackData;
  using json::member;
  return json::record("ExternalSourceRollbackData", json::open,  //
                      member("type", &T::type, json::defaulted), member("port", &T::port),
                      member("address", &T::address), member("niceName", &T::nice_name), member("id", &T::id),
                      member("latency", &T::latency), member("gainOffset", &T::gain_offset),
                      member("soundProfile", &T::sound_profile), member("status", &T::status, json::unwritten));
}

namespace undo {

struct ResetSipConfiguration {
  Uuid device_id;
  sip::SipConfiguration settings;
};
constexpr auto describe(json::As<ResetSipConfiguration>) {
  using T = ResetSipConfiguration;
  return json::variant_record("RollbackParameters::ResetSipConfiguration", json::open,
                              json::member("device_id", &T::device_id), json::member("settings", &T::settings));
}

struct SetSipAccount {
  Uuid device_id;
  sip::RegisteredSipAccount account;
};
constexpr auto describe(json::As<SetSipAccount>) {
  using T = SetSipAccount;
  return json::variant_record("RollbackParameters::SetSipAccount", json::open, json::member("device_id", &T::device_id),
                              json::member("account", &T::account));
}

struct RemoveSipAccount {
  Uuid device_id;
  std::string account_id;
};
constexpr auto describe(json::As<RemoveSipAccount>) {
  using T = RemoveSipAccount;
  return json::variant_record("RollbackParameters::RemoveSipAccount", json::open,
                              json::member("device_id", &T::device_id), json::member("account_id", &T::account_id));
}

struct EnableEchoCancelling {
  Uuid device_id;
};
constexpr auto describe(json::As<EnableEchoCancelling>) {
  using T = EnableEchoCancelling;
  return json::variant_record("RollbackParameters::EnableEchoCancelling", json::open,
                              json::member("device_id", &T::device_id));
}

// Switches audio support off as well.
struct DisableEchoCancelling {
  Uuid device_id;
};
constexpr auto describe(json::As<DisableEchoCancelling>) {
  using T = DisableEchoCancelling;
  return json::variant_record("RollbackParameters::DisableEchoCancelling", json::open,
                              json::member("device_id", &T::device_id));
}

struct CreateExternalPagingSource {
  Uuid zone_id;
  ExternalSourceRollbackData external_rtp_source;
  std::optional<std::string> owner;
  std::optional<std::int16_t> prio;
  std::vector<Uuid> devices;
  std::vector<Uuid> physical_zones;
  Uuid dest_conf_id;
  Uuid source_select_id;
};
constexpr auto describe(json::As<CreateExternalPagingSource>) {
  using T = CreateExternalPagingSource;
  using json::member;
  return json::variant_record("RollbackParameters::CreateExternalPagingSource", json::open,
                              member("zone_id", &T::zone_id), member("external_rtp_source", &T::external_rtp_source),
                              member("owner", &T::owner), member("prio", &T::prio), member("devices", &T::devices),
                              member("physical_zones", &T::physical_zones), member("dest_conf_id", &T::dest_conf_id),
                              member("source_select_id", &T::source_select_id));
}

struct CreateAudioSitePagingSource {
  Uuid zone_id;
  Uuid device_id;
  PagingSourceType source_type{};
  std::optional<std::string> nice_name;
  std::optional<std::string> owner;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
  double gain_offset = 0;
  std::optional<std::int16_t> prio;
  std::vector<Uuid> devices;
  std::vector<Uuid> physical_zones;
  Uuid dest_conf_id;
  Uuid source_select_id;
};
constexpr auto describe(json::As<CreateAudioSitePagingSource>) {
  using T = CreateAudioSitePagingSource;
  using json::member;
  return json::variant_record(
      "RollbackParameters::CreateAudioSitePagingSource", json::open, member("zone_id", &T::zone_id),
      member("device_id", &T::device_id), member("source_type", &T::source_type), member("nice_name", &T::nice_name),
      member("owner", &T::owner), member("sound_profile", &T::sound_profile), member("latency", &T::latency),
      member("gain_offset", &T::gain_offset), member("prio", &T::prio), member("devices", &T::devices),
      member("physical_zones", &T::physical_zones), member("dest_conf_id", &T::dest_conf_id),
      member("source_select_id", &T::source_select_id));
}

struct RemoveAudioSitePagingSource {
  Uuid zone_id;
  std::optional<Uuid> device_id;  // none for an external stream
  PagingSourceType source_type{};
  std::vector<SourceSelectionIdAndPrio> audio_site_priority_patch;  // the others, as the change lowered them
};
constexpr auto describe(json::As<RemoveAudioSitePagingSource>) {
  using T = RemoveAudioSitePagingSource;
  using json::member;
  return json::variant_record("RollbackParameters::RemoveAudioSitePagingSource", json::open,
                              member("zone_id", &T::zone_id), member("device_id", &T::device_id),
                              member("source_type", &T::source_type),
                              member("audio_site_priority_patch", &T::audio_site_priority_patch));
}

// All that a paging source was in the site; a value that is missing here was missing there.
struct RevertUpdatePagingSource {
  Uuid zone_id;
  std::optional<Uuid> current_device_id;  // where it was before the update
  PagingSourceType current_source_type{};
  Uuid current_zone_id;
  bool new_device = false;               // the update moves it
  std::optional<Uuid> target_device_id;  // to there
  std::optional<std::string> nice_name;
  std::optional<SoundProfileSetting> sound_profile;
  std::optional<LatencySetting> latency;
  std::optional<double> gain_offset;
  std::optional<Prio> prio;
  std::optional<std::vector<Uuid>> physical_zones;
  std::optional<std::vector<Uuid>> devices;
  std::optional<UpdateExternalRtpHost> external_rtp_host;
  std::vector<SourceSelectionIdAndPrio> audio_site_priority_patch;  // the others, as the change lowered them
};
constexpr auto describe(json::As<RevertUpdatePagingSource>) {
  using T = RevertUpdatePagingSource;
  using json::member;
  return json::variant_record(
      "RollbackParameters::RevertUpdatePagingSource", json::open, member("zone_id", &T::zone_id),
      member("current_device_id", &T::current_device_id), member("current_source_type", &T::current_source_type),
      member("current_zone_id", &T::current_zone_id), member("new_device", &T::new_device),
      member("target_device_id", &T::target_device_id), member("nice_name", &T::nice_name),
      member("sound_profile", &T::sound_profile), member("latency", &T::latency),
      member("gain_offset", &T::gain_offset), member("prio", &T::prio), member("physical_zones", &T::physical_zones),
      member("devices", &T::devices), member("external_rtp_host", &T::external_rtp_host),
      member("audio_site_priority_patch", &T::audio_site_priority_patch));
}

struct SetAudioCodecs {
  Uuid device_id;
  std::vector<sip::AudioCodec> codecs;
};
constexpr auto describe(json::As<SetAudioCodecs>) {
  using T = SetAudioCodecs;
  return json::variant_record("RollbackParameters::SetAudioCodecs", json::open,
                              json::member("device_id", &T::device_id), json::member("codecs", &T::codecs));
}

struct InstallCaCertificates {
  Uuid device_id;
  std::vector<CaCertificate> certificates;
};
constexpr auto describe(json::As<InstallCaCertificates>) {
  using T = InstallCaCertificates;
  return json::variant_record("RollbackParameters::InstallCaCertificates", json::open,
                              json::member("device_id", &T::device_id), json::member("certificates", &T::certificates));
}

struct UninstallCertificate {
  Uuid device_id;
  std::string certificate_alias;
};
constexpr auto describe(json::As<UninstallCertificate>) {
  using T = UninstallCertificate;
  return json::variant_record("RollbackParameters::UninstallCertificate", json::open,
                              json::member("device_id", &T::device_id),
                              json::member("certificate_alias", &T::certificate_alias));
}

struct UninstallCertificates {
  Uuid device_id;
  std::vector<std::string> certificate_aliases;
};
constexpr auto describe(json::As<UninstallCertificates>) {
  using T = UninstallCertificates;
  return json::variant_record("RollbackParameters::UninstallCertificates", json::open,
                              json::member("device_id", &T::device_id),
                              json::member("certificate_aliases", &T::certificate_aliases));
}

struct RestoreLineIn {
  Uuid device_id;
  bool audio_support = false;
};
constexpr auto describe(json::As<RestoreLineIn>) {
  using T = RestoreLineIn;
  return json::variant_record("RollbackParameters::RestoreLineIn", json::open, json::member("device_id", &T::device_id),
                              json::member("audio_support", &T::audio_support));
}

}  // namespace undo

struct RollbackParameters
    : std::variant<undo::ResetSipConfiguration, undo::SetSipAccount, undo::RemoveSipAccount, undo::EnableEchoCancelling,
                   undo::DisableEchoCancelling, undo::CreateExternalPagingSource, undo::CreateAudioSitePagingSource,
                   undo::RemoveAudioSitePagingSource, undo::RevertUpdatePagingSource, undo::SetAudioCodecs,
                   undo::InstallCaCertificates, undo::UninstallCertificate, undo::UninstallCertificates,
                   undo::RestoreLineIn> {
  using variant::variant;
};
constexpr auto describe(json::As<RollbackParameters>) {
  return json::choice<RollbackParameters>(
      "RollbackParameters", json::external, "ResetSipConfiguration", "SetSipAccount", "RemoveSipAccount",
      "EnableEchoCancelling", "DisableEchoCancelling", "CreateExternalPagingSource", "CreateAudioSitePagingSource",
      "RemoveAudioSitePagingSource", "RevertUpdatePagingSource", "SetAudioCodecs", "InstallCaCertificates",
      "UninstallCertificate", "UninstallCertificates", "RestoreLineIn");
}

}  // namespace zoa_edge_api
