#include "zoa-edge-api/resource_impls/paging_source/sip_details.h"

#include "audio_common/race.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_options.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_account.h"

namespace zoa_edge_api::paging_source {

namespace {

namespace store = certificate_management;
using Information = store::CertificateResult<soap::CertificateInformation>;

template <class T>
Task<> keep(Task<T> task, T& result) {
  result = co_await std::move(task);
}

Result<CertificateReadProperties> details(const std::string& alias, const Information& found, std::string_view kind) {
  if (!found) return store::converted(found);
  const auto fingerprint = store::certificate_sha256_fingerprint(found->certificate_pem);
  if (!fingerprint) {
    return internal_error("Failed to calculate fingerprint for {} certificate: {}", kind, fingerprint.error());
  }
  return CertificateReadProperties{
      alias, found->serial_num, {found->validity.from, found->validity.until}, *fingerprint};
}

Task<Result<>> fetch_certificates(LeaderClient& leader, Uuid device, const Row& row,
                                  TransportModeReadProperties& transport) {
  if (const auto& alias = row.client_certificate_alias) {
    const auto found = co_await store::get_certificate_information(leader, device, *alias);
    if (!store::is_not_found(found)) {
      auto client = details(*alias, found, "client");
      if (!client) co_return passed_on(client);
      transport.client_certificate = std::move(*client);
    }
  }

  const Aliases& aliases = row.ca_certificate_aliases;
  std::vector<Information> found(aliases.size());
  std::vector<Task<>> reads;
  for (std::size_t i = 0; i < aliases.size(); ++i) {
    reads.push_back(keep(store::get_certificate_information(leader, device, aliases[i]), found[i]));
  }
  co_await audio_common::together(std::move(reads));
  for (std::size_t i = 0; i < aliases.size(); ++i) {
    auto authority = details(aliases[i], found[i], "CA");
    if (!authority) co_return passed_on(authority);
    transport.server_ca_certificates.push_back(std::move(*authority));
  }
  co_return Result<>();
}

SipAccountReadProperties shown(const sip::RegisteredSipAccount& account, const sip::SipAccountStatus& status) {
  SipAccountReadProperties properties{
      .is_enabled = account.enabled,
      .is_default = account.is_default,
      .auto_answer_enabled = account.auto_answer_enabled,
      .authentication_id = account.authentication_id,
      .user_id = account.user_id,
      .caller_id = account.caller_id,
      .domain_url = account.public_domain,
      .secondary_domain_url = account.secondary_public_domain,
      .registrar_url = account.registrar,
      .secondary_registrar_url = account.secondary_registrar,
      .transport_mode = {.type = account.transport,
                         .media_encryption_enabled = account.media_encryption == sip::MediaEncryption::SrtpMandatory,
                         .verify_server_certificate = account.verify_server_certificate,
                         .sips_enabled = account.sips_enabled},
      .status = {status.status, status.status_text}};
  if (account.sip_proxies) {
    for (const sip::SipProxy& proxy : *account.sip_proxies)
      properties.sip_proxies.push_back({{proxy.server, proxy.username}});
  }
  return properties;
}

Task<Result<SipAccountReadProperties>> fetch_account(LeaderClient& leader, Uuid device, const Row& row) {
  Result<std::optional<sip::RegisteredSipAccount>> account;
  Result<sip::SipAccountStatus> status;
  std::vector<Task<>> reads;
  reads.push_back(keep(read_account(leader, device, row), account));
  reads.push_back(keep(sip::get_sip_account_status(leader, device, *row.sip_acc_id), status));
  co_await audio_common::together(std::move(reads));
  if (!account) co_return passed_on(account);
  if (!status) co_return passed_on(status);
  if (status->status == 0 && status->reg_uri.empty()) co_return internal_error("Sip account in bad state");

  SipAccountReadProperties properties = shown(**account, *status);
  const auto fetched = co_await fetch_certificates(leader, device, row, properties.transport_mode);
  if (!fetched) co_return passed_on(fetched);
  co_return properties;
}

Task<Result<SipReadProperties>> fetch_sip_details(LeaderClient& leader, Uuid device, const Row& row) {
  SipReadProperties section;
  if (row.sip_acc_id) {
    auto account = co_await fetch_account(leader, device, row);
    if (!account) co_return passed_on(account);
    section.sip_account = std::move(*account);
  }
  const auto configuration = co_await sip::get_sip_configuration(leader, device);
  if (!configuration) co_return passed_on(configuration);
  auto options = sip::read_sip_options(*configuration);
  if (!options) co_return passed_on(options);
  section.sip_options = std::move(*options);
  const auto codecs = co_await sip::get_audio_codecs(leader, device);
  if (!codecs) co_return passed_on(codecs);
  for (const sip::AudioCodec& codec : *codecs) section.sip_options.audio_codecs.push_back(codec.name);
  co_return section;
}

Task<Result<PagingSourceReadProperties>> with_sip_details(LeaderClient& leader,
                                                          Result<PagingSourceReadProperties> instance, const Row& row,
                                                          bool minimal) {
  if (!instance || minimal || !kind_of(instance->type).is.sip) co_return instance;
  auto section = co_await fetch_sip_details(leader, *instance->options.device_id, row);
  if (!section) co_return passed_on(section);
  instance->options.sip = std::make_shared<const SipReadProperties>(std::move(*section));
  co_return instance;
}

}  // namespace

Task<Result<PagingSourceReadProperties>> build_instance_by_id(LeaderClient& leader, const AudioSite& site,
                                                              const Row& row, bool minimal) {
  return with_sip_details(leader, build_instance(site, row), row, minimal);
}

}  // namespace zoa_edge_api::paging_source
