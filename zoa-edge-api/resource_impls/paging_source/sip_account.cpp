#include "zoa-edge-api/resource_impls/paging_source/sip_account.h"

#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"

namespace zoa_edge_api::paging_source {

namespace {

using sip::RegisteredSipAccount;

bool is_complete(const SipAccountUpdateProperties& given) {
  const TlsUpdateProperties* const tls = given.tls();
  return given.user_id && given.password && given.registrar_url && given.domain_url && given.transport_mode &&
         (!tls || (tls->client_certificate && tls->sips_enabled && tls->media_encryption_enabled));
}

void set_transport(RegisteredSipAccount& account, const TransportModeUpdateProperties& transport) {
  using sip::MediaEncryption;
  const auto* const tls = std::get_if<TlsUpdateProperties>(&transport);
  account.verify_server_certificate = tls != nullptr;
  if (!tls) {
    account.transport = std::holds_alternative<Tcp>(transport) ? sip::TransportMode::Tcp : sip::TransportMode::Udp;
    account.sips_enabled = false;
    account.media_encryption = MediaEncryption::None;
    account.certificate.reset();
    return;
  }
  account.transport = sip::TransportMode::Tls;
  account.sips_enabled = tls->sips_enabled.value_or(account.sips_enabled);
  if (const auto encrypted = tls->media_encryption_enabled) {
    account.media_encryption = *encrypted ? MediaEncryption::SrtpMandatory : MediaEncryption::None;
  }
}

}  // namespace

Result<RegisteredSipAccount> changed_account(std::optional<RegisteredSipAccount> account,
                                             const SipAccountUpdateProperties& given) {
  if (!account && !is_complete(given)) {
    return failure(ErrorKind::RequestInvalidParameters,
                   "Missing required parameters for SIP account. Since no SIP account currently exists for the "
                   "specified paging source the following parameters need to be supplied in order to create a SIP "
                   "account: userId, password, domainUrl, registrarUrl and transportMode.");
  }
  if (!account) {
    account = {.id = *given.user_id,
               .sip_proxies = std::vector<sip::SipProxy>(),
               .enabled = true,
               .is_default = false,
               .prioritize_ipv6 = false,
               .auto_answer_enabled = true};
  }
  take_if_given(account->user_id, given.user_id);
  take_if_given(account->password, given.password);
  take_if_given(account->registrar, given.registrar_url);
  take_if_given(account->public_domain, given.domain_url);
  take_if_given(account->authentication_id, given.authentication_id);
  take_if_given(account->caller_id, given.caller_id);
  take_if_given(account->secondary_registrar, given.secondary_registrar_url);
  take_if_given(account->secondary_public_domain, given.secondary_domain_url);
  if (given.sip_proxies) {
    auto& proxies = account->sip_proxies.emplace();
    for (const SipProxy& proxy : *given.sip_proxies) proxies.push_back({proxy.server, proxy.username, proxy.password});
  }
  if (given.transport_mode) set_transport(*account, *given.transport_mode);
  return std::move(*account);
}

Task<Result<RegisteredSipAccount>> prepare_sip_account(RequestContext& context, Uuid device,
                                                       const std::optional<RegisteredSipAccount>& account,
                                                       const SipAccountUpdateProperties& given,
                                                       const std::optional<std::string>& name, Row& row,
                                                       ReplacedCertificates& replaced) {
  auto changed = changed_account(account, given);
  if (!changed || !given.transport_mode) co_return changed;
  const TlsUpdateProperties* const tls = given.tls();
  if (!tls) {
    replaced = {std::exchange(row.ca_certificate_aliases, {}), std::exchange(row.client_certificate_alias, {})};
    co_return changed;
  }
  if (tls->client_certificate) {
    const auto alias = co_await install_client_certificate(context, device, *tls->client_certificate, name);
    if (!alias) co_return passed_on(alias);
    replaced.client = std::exchange(row.client_certificate_alias, *alias);
    changed->certificate = *alias;
  }
  if (tls->server_ca_certificates) {
    const auto aliases = co_await install_ca_certificates(context, device, *tls->server_ca_certificates, name);
    if (!aliases) co_return passed_on(aliases);
    replaced.ca = std::exchange(row.ca_certificate_aliases, *aliases);
  }
  co_return changed;
}

std::ptrdiff_t sharers_of_account(const Rows& rows, const Row& row) {
  return std::ranges::count_if(
      rows, [&](const Row& other) { return other.device_id == row.device_id && other.sip_acc_id == row.sip_acc_id; });
}

Task<Result<std::optional<RegisteredSipAccount>>> read_account(LeaderClient& leader, Uuid device, const Row& row) {
  if (!row.sip_acc_id) co_return std::nullopt;
  auto account = co_await sip::get_sip_account(leader, device, *row.sip_acc_id);
  if (account && !*account) co_return internal_error("The underlying sip account was not found");
  co_return account;
}

Task<Result<>> write_account(RequestContext& context, Uuid device, const RegisteredSipAccount& account) {
  const auto present = co_await sip::get_sip_account(context.leader, device, account.id);
  if (!present) co_return passed_on(present);
  RollbackParameters checkpoint = undo::RemoveSipAccount{device, account.id};
  if (*present) checkpoint = undo::SetSipAccount{device, **present};
  co_await save_checkpoint(context, checkpoint);
  co_return co_await sip::set_sip_account(context.leader, device, account);
}

Task<Result<>> remove_account(RequestContext& context, Uuid device, const RegisteredSipAccount& account) {
  const undo::SetSipAccount checkpoint{device, account};
  co_await save_checkpoint(context, checkpoint);
  co_return co_await sip::remove_sip_account(context.leader, device, account.id);
}

}  // namespace zoa_edge_api::paging_source
