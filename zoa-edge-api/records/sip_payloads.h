// The SIP part of the bodies that make and change a paging source. Plain values.
// Passwords and keys are read and never written, so that whatever is made of these records is fit for any client.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "json/json.h"

namespace zoa_edge_api {

enum class SipAudioDirection : std::uint8_t { SendRecv, RecvOnly, SendOnly };
constexpr auto describe(json::As<SipAudioDirection>) {
  return json::names("SipAudioDirection", "sendRecv", "recvOnly", "sendOnly");
}

struct ServerLogin {
  std::string server, username, password;
};
constexpr auto describe_server_login(std::string_view name) {
  using T = ServerLogin;
  return json::record(name, json::closed, json::member("server", &T::server), json::member("username", &T::username),
                      json::member("password", &T::password, json::secret));
}
struct SipProxy : ServerLogin {};
constexpr auto describe(json::As<SipProxy>) { return describe_server_login("SipProxy"); }
struct TurnServer : ServerLogin {};
constexpr auto describe(json::As<TurnServer>) { return describe_server_login("TurnServer"); }

struct ClientCertificate {
  std::string certificate, key;  // PEM
};
constexpr auto describe(json::As<ClientCertificate>) {
  return json::record("ClientCertificate", json::open, json::member("certificate", &ClientCertificate::certificate),
                      json::member("key", &ClientCertificate::key, json::secret));
}

struct Tcp {};
struct Udp {};

// An update

// What an update doesn't give stays as it is.
template <class T>
void take_if_given(auto& setting, const std::optional<T>& given) {
  if (given) setting = *given;
}

// The options that a device keeps in its list of attributes.
struct SipAttributeOptions {
  std::optional<SipAudioDirection> audio_direction;
  std::optional<std::uint32_t> max_call_duration;
  std::optional<std::uint8_t> dtmf_payload_type;
  std::optional<std::uint16_t> registration_interval;
  std::optional<bool> disable_via_rewrite, disable_contact_rewrite, disable_tcp_switch;
};

struct SipConfigurationUpdateProperties : SipAttributeOptions {
  std::optional<std::uint16_t> incoming_call_timeout, sip_port, sips_port;
  std::optional<bool> ice_enabled, turn_enabled, stun_enabled;
  std::optional<std::vector<TurnServer>> turn_servers;
  std::optional<std::vector<std::string>> stun_servers, audio_codecs;
  std::optional<std::uint16_t> rtp_start_port;
};
constexpr auto describe_sip_options(std::string_view name, json::Field max_call_duration) {
  using T = SipConfigurationUpdateProperties;
  using json::member, json::omitted;
  return json::record(
      name, json::closed,  //
      member("incomingCallTimeout", &T::incoming_call_timeout, omitted), member("sipPort", &T::sip_port, omitted),
      member("sipsPort", &T::sips_port, omitted), member("iceEnabled", &T::ice_enabled, omitted),
      member("turnEnabled", &T::turn_enabled, omitted), member("stunEnabled", &T::stun_enabled, omitted),
      member("turnServers", &T::turn_servers, omitted), member("stunServers", &T::stun_servers, omitted),
      member("audioCodecs", &T::audio_codecs, omitted), member("rtpStartPort", &T::rtp_start_port, omitted),
      member("dtmfPayloadType", &T::dtmf_payload_type, omitted), max_call_duration,
      member("disableContactRewrite", &T::disable_contact_rewrite, omitted),
      member("disableViaRewrite", &T::disable_via_rewrite, omitted),
      member("disableTcpSwitch", &T::disable_tcp_switch, omitted),
      member("registrationInterval", &T::registration_interval, omitted),
      member("audioDirection", &T::audio_direction, omitted));
}
constexpr auto describe(json::As<SipConfigurationUpdateProperties>) {
  return describe_sip_options("SipConfigurationUpdateProperties",
                              json::member("maxCallDuration", &SipAttributeOptions::max_call_duration, json::omitted));
}

struct TlsUpdateProperties {
  std::optional<std::vector<std::string>> server_ca_certificates;  // PEM
  std::optional<ClientCertificate> client_certificate;
  std::optional<bool> sips_enabled, media_encryption_enabled;
};
constexpr auto describe(json::As<TlsUpdateProperties>) {
  using T = TlsUpdateProperties;
  using json::member, json::omitted;
  return json::record(
      "TlsUpdateProperties", json::open, member("serverCaCertificates", &T::server_ca_certificates, omitted),
      member("clientCertificate", &T::client_certificate, omitted), member("sipsEnabled", &T::sips_enabled, omitted),
      member("mediaEncryptionEnabled", &T::media_encryption_enabled, omitted));
}

struct TransportModeUpdateProperties : std::variant<TlsUpdateProperties, Tcp, Udp> {
  using variant::variant;
};
constexpr auto describe(json::As<TransportModeUpdateProperties>) {
  return json::choice<TransportModeUpdateProperties>("TransportModeUpdateProperties",
                                                     json::internal("type", json::by_name), "tls", "tcp", "udp");
}

struct SipAccountUpdateProperties {
  std::optional<std::string> user_id, password, registrar_url, domain_url;
  std::optional<std::vector<SipProxy>> sip_proxies;
  std::optional<TransportModeUpdateProperties> transport_mode;
  std::optional<std::string> authentication_id, caller_id, secondary_domain_url, secondary_registrar_url;

  // Null when the transport is not given, or another.
  const TlsUpdateProperties* tls() const {
    return transport_mode ? std::get_if<TlsUpdateProperties>(&*transport_mode) : nullptr;
  }
};
constexpr auto describe(json::As<SipAccountUpdateProperties>) {
  using T = SipAccountUpdateProperties;
  using json::member, json::omitted;
  return json::record(
      "SipAccountUpdateProperties", json::closed,  //
      member("userId", &T::user_id, omitted), member("password", &T::password, json::secret),
      member("registrarUrl", &T::registrar_url, omitted), member("domainUrl", &T::domain_url, omitted),
      member("sipProxies", &T::sip_proxies, omitted), member("transportMode", &T::transport_mode, omitted),
      member("authenticationId", &T::authentication_id, omitted), member("callerId", &T::caller_id, omitted),
      member("secondaryDomainUrl", &T::secondary_domain_url, omitted),
      member("secondaryRegistrarUrl", &T::secondary_registrar_url, omitted));
}

struct SipUpdateProperties {
  std::optional<SipAccountUpdateProperties> sip_account;
  std::optional<SipConfigurationUpdateProperties> sip_options;
};
constexpr auto describe(json::As<SipUpdateProperties>) {
  using T = SipUpdateProperties;
  return json::record("SipUpdateProperties", json::closed, json::member("sipAccount", &T::sip_account, json::omitted),
                      json::member("sipOptions", &T::sip_options, json::omitted));
}

// A creation: the same settings, of which some must be given. `as_update` makes of them what is applied to a device.

struct CreateSipOptions : SipConfigurationUpdateProperties {
  std::uint32_t required_max_call_duration = 0;
};
constexpr auto describe(json::As<CreateSipOptions>) {
  return describe_sip_options("CreateSipOptions",
                              json::member("maxCallDuration", &CreateSipOptions::required_max_call_duration));
}
SipConfigurationUpdateProperties as_update(const CreateSipOptions& options);

struct TlsProperties {
  std::vector<std::string> server_ca_certificates;
  ClientCertificate client_certificate;
  bool sips_enabled = false;
  bool media_encryption_enabled = false;
};
constexpr auto describe(json::As<TlsProperties>) {
  using T = TlsProperties;
  using json::member;
  return json::record("TlsProperties", json::closed,
                      member("serverCaCertificates", &T::server_ca_certificates, json::defaulted),
                      member("clientCertificate", &T::client_certificate), member("sipsEnabled", &T::sips_enabled),
                      member("mediaEncryptionEnabled", &T::media_encryption_enabled));
}

struct TransportMode : std::variant<TlsProperties, Tcp, Udp> {
  using variant::variant;
};
constexpr auto describe(json::As<TransportMode>) {
  return json::choice<TransportMode>("TransportMode", json::internal("type"), "tls", "tcp", "udp");
}

struct CreateSipAccount {
  std::string type;  // means nothing to a device
  std::string user_id, password, registrar_url, domain_url;
  std::vector<SipProxy> sip_proxies;
  TransportMode transport_mode;
  std::optional<std::string> authentication_id, caller_id, secondary_domain_url, secondary_registrar_url;
};
constexpr auto describe(json::As<CreateSipAccount>) {
  using T = CreateSipAccount;
  using json::member;
  return json::record("CreateSipAccount", json::closed,  //
                      member("type", &T::type), member("userId", &T::user_id),
                      member("password", &T::password, json::secret), member("registrarUrl", &T::registrar_url),
                      member("domainUrl", &T::domain_url), member("sipProxies", &T::sip_proxies),
                      member("transportMode", &T::transport_mode), member("authenticationId", &T::authentication_id),
                      member("callerId", &T::caller_id), member("secondaryDomainUrl", &T::secondary_domain_url),
                      member("secondaryRegistrarUrl", &T::secondary_registrar_url));
}
SipAccountUpdateProperties as_update(const CreateSipAccount& account);

struct CreateSip {
  CreateSipAccount sip_account;
  CreateSipOptions sip_options;
};
constexpr auto describe(json::As<CreateSip>) {
  return json::record("CreateSip", json::closed, json::member("sipAccount", &CreateSip::sip_account),
                      json::member("sipOptions", &CreateSip::sip_options));
}

}  // namespace zoa_edge_api
