#include "zoa-edge-api/records/sip_payloads.h"

namespace zoa_edge_api {

namespace {

TransportModeUpdateProperties as_update(const TransportMode& transport) {
  if (const auto* const tls = std::get_if<TlsProperties>(&transport)) {
    return TlsUpdateProperties{tls->server_ca_certificates, tls->client_certificate, tls->sips_enabled,
                               tls->media_encryption_enabled};
  }
  if (std::holds_alternative<Tcp>(transport)) return Tcp{};
  return Udp{};
}

}  // namespace

SipConfigurationUpdateProperties as_update(const CreateSipOptions& options) {
  SipConfigurationUpdateProperties update = options;
  update.max_call_duration = options.required_max_call_duration;
  return update;
}

SipAccountUpdateProperties as_update(const CreateSipAccount& account) {
  return {.user_id = account.user_id,
          .password = account.password,
          .registrar_url = account.registrar_url,
          .domain_url = account.domain_url,
          .sip_proxies = account.sip_proxies,
          .transport_mode = as_update(account.transport_mode),
          .authentication_id = account.authentication_id,
          .caller_id = account.caller_id,
          .secondary_domain_url = account.secondary_domain_url,
          .secondary_registrar_url = account.secondary_registrar_url};
}

}  // namespace zoa_edge_api
