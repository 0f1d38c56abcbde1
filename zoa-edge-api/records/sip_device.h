// A member device's SIP service as its call interface spells it: configuration, accounts, codecs. Plain values.
// They hold passwords, and go to the device and into checkpoints only: never into a reply or a log line.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/json.h"

namespace zoa_edge_api::sip {

struct StunServer {
  std::string server;
};
constexpr auto describe(json::As<StunServer>) {
  return json::record("StunServer", json::open, json::member("Server", &StunServer::server));
}

struct SipApiTurnServer {
  std::string server, username, password;
};
constexpr auto describe(json::As<SipApiTurnServer>) {
  using T = SipApiTurnServer;
  return json::record("SipApiTurnServer", json::open, json::member("Server", &T::server),
                      json::member("Username", &T::username), json::member("Password", &T::password));
}

struct SipProxy {
  std::string server, username, password;
};
constexpr auto describe(json::As<SipProxy>) {
  using T = SipProxy;
  return json::record("SipProxy", json::open, json::member("Server", &T::server),
                      json::member("Username", &T::username), json::member("Password", &T::password));
}

// A setting that has no key of its own.
struct Attribute {
  std::string name, value;

  bool operator==(const Attribute&) const = default;
};
constexpr auto describe(json::As<Attribute>) {
  return json::record("Attribute", json::open, json::member("Name", &Attribute::name),
                      json::member("Value", &Attribute::value));
}

struct SipConfiguration {
  bool sip_enabled = false;
  std::uint16_t sip_port = 0;
  std::uint16_t sip_tls_port = 0;
  bool stun_enabled = false;
  std::vector<StunServer> stun_servers;
  bool turn_enabled = false;
  std::vector<SipApiTurnServer> turn_servers;
  bool ice_enabled = false;
  bool allow_incoming_calls = false;
  bool apply_user_authentication = false;
  bool apply_allowed_uris = false;
  std::vector<std::string> allowed_uris;
  std::vector<Attribute> attributes;
  std::optional<std::uint16_t> rtp_start_port, calling_timeout, answering_timeout;
};
constexpr auto describe(json::As<SipConfiguration>) {
  using T = SipConfiguration;
  using json::member;
  return json::record("SipConfiguration", json::open,  //
                      member("SIPEnabled", &T::sip_enabled), member("SIPPort", &T::sip_port),
                      member("SIPTLSPort", &T::sip_tls_port), member("STUNEnabled", &T::stun_enabled),
                      member("STUNServers", &T::stun_servers), member("TURNEnabled", &T::turn_enabled),
                      member("TURNServers", &T::turn_servers), member("ICEEnabled", &T::ice_enabled),
                      member("AllowIncomingCalls", &T::allow_incoming_calls),
                      member("ApplyUserAuthentication", &T::apply_user_authentication),
                      member("ApplyAllowedURIs", &T::apply_allowed_uris), member("AllowedURIs", &T::allowed_uris),
                      member("Attribute", &T::attributes), member("RTPStartPort", &T::rtp_start_port),
                      member("CallingTimeout", &T::calling_timeout), member("AnsweringTimeout", &T::answering_timeout));
}

enum class TransportMode : std::uint8_t { Udp, Tcp, Tls };
constexpr auto describe(json::As<TransportMode>) { return json::names("TransportMode", "udp", "tcp", "tls"); }

enum class MediaEncryption : std::uint8_t { None, SrtpBestEffort, SrtpMandatory };
constexpr auto describe(json::As<MediaEncryption>) {
  return json::names("MediaEncryption", "None", "SRTPBestEffort", "SRTPMandatory");
}

struct RegisteredSipAccount {
  std::string user_id, password, registrar, public_domain, id;
  bool sips_enabled = false;
  TransportMode transport = TransportMode::Udp;
  MediaEncryption media_encryption = MediaEncryption::None;
  bool verify_server_certificate = false;
  std::optional<std::vector<SipProxy>> sip_proxies;
  std::optional<std::vector<Attribute>> attributes;
  std::optional<bool> enabled;
  std::optional<std::string> name, caller_id, authentication_id, secondary_registrar, secondary_public_domain;
  std::optional<bool> is_default, prioritize_ipv6;
  std::optional<std::string> stream_parameters;
  std::optional<bool> allow_mwi;
  std::optional<std::string> dtmf_configuration_id;
  std::optional<std::string> certificate;  // the alias of its client certificate
  std::optional<std::string> encryption_protocols;
  std::optional<bool> auto_answer_enabled;
};
constexpr auto describe(json::As<RegisteredSipAccount>) {
  using T = RegisteredSipAccount;
  using json::member, json::omitted;
  return json::record(
      "RegisteredSipAccount", json::open,  //
      member("UserId", &T::user_id), member("Password", &T::password), member("Registrar", &T::registrar),
      member("PublicDomain", &T::public_domain), member("Id", &T::id), member("SIPSEnabled", &T::sips_enabled),
      member("Transport", &T::transport), member("MediaEncryption", &T::media_encryption),
      member("VerifyServerCertificate", &T::verify_server_certificate), member("SIPProxies", &T::sip_proxies, omitted),
      member("Attribute", &T::attributes, omitted), member("Enabled", &T::enabled, omitted),
      member("Name", &T::name, omitted), member("CallerId", &T::caller_id, omitted),
      member("AuthenticationId", &T::authentication_id, omitted),
      member("SecondaryRegistrar", &T::secondary_registrar, omitted),
      member("SecondaryPublicDomain", &T::secondary_public_domain, omitted),
      member("IsDefault", &T::is_default, omitted), member("PrioritizeIPv6", &T::prioritize_ipv6, omitted),
      member("StreamParameters", &T::stream_parameters, omitted), member("AllowMWI", &T::allow_mwi, omitted),
      member("DTMFConfigurationId", &T::dtmf_configuration_id, omitted),
      member("Certificate", &T::certificate, omitted), member("EncryptionProtocols", &T::encryption_protocols, omitted),
      member("AutoAnswerEnabled", &T::auto_answer_enabled, omitted));
}

struct AudioCodec {
  std::string name;
  std::optional<std::string> options;
  std::optional<std::uint32_t> sample_rate;
};
constexpr auto describe(json::As<AudioCodec>) {
  using T = AudioCodec;
  return json::record("AudioCodec", json::open, json::member("Name", &T::name),
                      json::member("Options", &T::options, json::omitted),
                      json::member("SampleRate", &T::sample_rate, json::omitted));
}

struct SipAccountStatus {
  std::string sip_account_id, sip_uri, reg_uri;
  std::int64_t status = 0;  // 32 bits, which some devices send with a sign and some without
  std::string status_text;
};
constexpr auto describe(json::As<SipAccountStatus>) {
  using T = SipAccountStatus;
  return json::record("SipAccountStatus", json::open, json::member("SIPAccountId", &T::sip_account_id),
                      json::member("SIPURI", &T::sip_uri), json::member("RegURI", &T::reg_uri),
                      json::member("Status", &T::status), json::member("StatusText", &T::status_text));
}

}  // namespace zoa_edge_api::sip
