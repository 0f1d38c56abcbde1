#include "zoa-edge-api/resource_impls/paging_source/sip_changes.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_options.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/deletion.h"

namespace zoa_edge_api::paging_source {

namespace {

using sip::RegisteredSipAccount;
using sip::SipConfiguration;

constexpr std::uint16_t usual_rtp_start_port = 4000;

Task<Result<SipConfiguration>> remember_configuration(RequestContext& context, Uuid device) {
  auto configuration = co_await sip::get_sip_configuration(context.leader, device);
  if (!configuration) co_return configuration;
  const undo::ResetSipConfiguration checkpoint{device, *configuration};
  co_await save_checkpoint(context, checkpoint);
  co_return configuration;
}

Task<Result<>> remember_codecs(RequestContext& context, Uuid device) {
  auto codecs = co_await sip::get_audio_codecs(context.leader, device);
  if (!codecs) co_return passed_on(codecs);
  const undo::SetAudioCodecs checkpoint{device, std::move(*codecs)};
  co_await save_checkpoint(context, checkpoint);
  co_return Result<>();
}

Task<Result<>> write_codecs(RequestContext& context, Uuid device, const std::vector<std::string>& names) {
  std::vector<sip::AudioCodec> codecs;
  for (const std::string& name : names) codecs.push_back({name});
  co_return co_await sip::set_audio_codecs(context.leader, device, codecs);
}

void take_calls(SipConfiguration& configuration) {
  configuration.sip_enabled = configuration.allow_incoming_calls = true;
}

Task<Result<>> set_up_configuration(RequestContext& context, Uuid device, PagingSourceType type,
                                    const std::optional<CreateSip>& given) {
  auto configuration = co_await remember_configuration(context, device);
  if (!configuration) co_return passed_on(configuration);
  SipConfigurationUpdateProperties options;
  if (given) options = as_update(given->sip_options);
  if (!options.audio_direction) {
    options.audio_direction = kind_of(type).is.talkback ? SipAudioDirection::SendRecv : SipAudioDirection::RecvOnly;
  }
  if (given) {
    sip::sip_options_to_new_attributes(*configuration, options);
    if (!configuration->rtp_start_port) configuration->rtp_start_port = usual_rtp_start_port;
  } else {
    sip::sip_options_to_attributes(*configuration, options);
  }
  take_calls(*configuration);
  co_return co_await sip::set_sip_configuration(context.leader, device, *configuration);
}

Task<Result<>> set_up_certificates(RequestContext& context, Uuid device, Row& row,
                                   const std::optional<std::string>& name, const TlsProperties& tls) {
  const auto authorities = co_await install_ca_certificates(context, device, tls.server_ca_certificates, name);
  if (!authorities) co_return passed_on(authorities);
  const auto client = co_await install_client_certificate(context, device, tls.client_certificate, name);
  if (!client) co_return passed_on(client);
  row.ca_certificate_aliases = *authorities;
  row.client_certificate_alias = *client;
  co_return Result<>();
}

// The end of an update, on a device whose codecs and configuration are remembered.
Task<Result<>> write_all(RequestContext& context, Uuid device, Row& row, SipConfiguration& configuration,
                         const std::optional<RegisteredSipAccount>& account,
                         const std::optional<SipConfigurationUpdateProperties>& options) {
  if (options && options->audio_codecs) {
    const auto written = co_await write_codecs(context, device, *options->audio_codecs);
    if (!written) co_return written;
  }
  if (options) sip::sip_options_to_attributes(configuration, *options);
  if (account) {
    const auto written = co_await write_account(context, device, *account);
    if (!written) co_return written;
    row.sip_acc_id = account->id;
  }
  co_return co_await sip::set_sip_configuration(context.leader, device, configuration);
}

bool lacks_client_certificate(const std::optional<RegisteredSipAccount>& account,
                              const std::optional<SipAccountUpdateProperties>& given) {
  if (!given || !given->transport_mode) return account && account->transport == sip::TransportMode::Tls;
  return given->tls() && !given->tls()->client_certificate;
}

// What another source on the new device has of its own stays as it is.
Task<Result<>> copy_sip(LeaderClient& leader, Uuid from, const Row& row, const Rows& rows) {
  const Uuid to = *row.device_id;
  const auto authorities = co_await read_ca_certificates(leader, from, row.ca_certificate_aliases);
  if (!authorities) co_return passed_on(authorities);
  const auto loaded = co_await certificate_management::load_ca_certificates(leader, to, *authorities);
  if (!loaded) co_return certificate_management::converted(loaded);
  if (sharers_of_account(rows, row) > 1) co_return Result<>();

  auto account = co_await read_account(leader, from, row);
  if (!account) co_return passed_on(account);
  auto configuration = co_await sip::get_sip_configuration(leader, from);
  if (!configuration) co_return passed_on(configuration);
  const auto takes_calls_there = [&](const Row& other) {
    return other.id != row.id && other.device_id == to && kind_of(other.source_type).is.sip;
  };
  if (std::ranges::none_of(rows, takes_calls_there)) {
    take_calls(*configuration);
    const auto written = co_await sip::set_sip_configuration(leader, to, *configuration);
    if (!written) co_return written;
  }
  (*account)->certificate.reset();
  co_return co_await sip::set_sip_account(leader, to, **account);  // last, or after a failure both take the calls
}

}  // namespace

Task<Result<>> set_up_sip(RequestContext& context, Uuid device, Row& row, const std::optional<std::string>& name,
                          const std::optional<CreateSip>& given) {
  if (!given) co_return co_await set_up_configuration(context, device, row.source_type, given);

  if (const auto* const tls = std::get_if<TlsProperties>(&given->sip_account.transport_mode)) {
    const auto installed = co_await set_up_certificates(context, device, row, name, *tls);
    if (!installed) co_return installed;
  }
  if (const auto& codecs = given->sip_options.audio_codecs) {
    const auto remembered = co_await remember_codecs(context, device);
    if (!remembered) co_return remembered;
    const auto written = co_await write_codecs(context, device, *codecs);
    if (!written) co_return written;
  }
  const auto configured = co_await set_up_configuration(context, device, row.source_type, given);
  if (!configured) co_return configured;

  auto account = changed_account(std::nullopt, as_update(given->sip_account));
  if (!account) co_return passed_on(account);
  account->certificate = row.client_certificate_alias;
  row.sip_acc_id = account->id;
  co_return co_await write_account(context, device, *account);
}

Task<Result<>> change_sip(RequestContext& context, Uuid device, Row& row, const std::optional<std::string>& name,
                          const SipUpdateProperties& given, ReplacedCertificates& replaced) {
  auto configuration = co_await remember_configuration(context, device);
  if (!configuration) co_return passed_on(configuration);
  const auto remembered = co_await remember_codecs(context, device);
  if (!remembered) co_return remembered;
  const auto present = co_await read_account(context.leader, device, row);
  if (!present) co_return passed_on(present);

  std::optional<RegisteredSipAccount> account;
  if (given.sip_account) {
    if (*present) {
      const auto removed = co_await remove_account(context, device, **present);
      if (!removed) co_return removed;
    }
    auto prepared = co_await prepare_sip_account(context, device, *present, *given.sip_account, name, row, replaced);
    if (!prepared) co_return passed_on(prepared);
    account = std::move(*prepared);
  }
  co_return co_await write_all(context, device, row, *configuration, account, given.sip_options);
}

Task<Result<>> move_sip(RequestContext& context, Uuid from, Uuid to, Row& row, const std::optional<std::string>& name,
                        const SipUpdateProperties& given, ReplacedCertificates& replaced, bool is_shared) {
  auto configuration = co_await sip::get_sip_configuration(context.leader, from);
  if (!configuration) co_return passed_on(configuration);
  const auto old_codecs = co_await remember_codecs(context, from);
  if (!old_codecs) co_return old_codecs;
  auto account = co_await read_account(context.leader, from, row);
  if (!account) co_return passed_on(account);
  if (lacks_client_certificate(*account, given.sip_account)) {
    co_return failure(ErrorKind::RequestInvalidParameters,
                      "A client certificate must be supplied since this cannot be moved to another device.");
  }

  const TlsUpdateProperties* const tls = given.sip_account ? given.sip_account->tls() : nullptr;
  if (tls && !tls->server_ca_certificates) {
    const auto copied = co_await copy_ca_certificates(context, from, to, row.ca_certificate_aliases);
    if (!copied) co_return copied;
    replaced.ca = row.ca_certificate_aliases;
  }
  const auto new_configuration = co_await remember_configuration(context, to);
  if (!new_configuration) co_return passed_on(new_configuration);
  const auto new_codecs = co_await remember_codecs(context, to);
  if (!new_codecs) co_return new_codecs;

  if (*account && !is_shared) {
    const auto removed = co_await remove_account(context, from, **account);
    if (!removed) co_return removed;
  }
  if (given.sip_account) {
    auto prepared = co_await prepare_sip_account(context, to, *account, *given.sip_account, name, row, replaced);
    if (!prepared) co_return passed_on(prepared);
    *account = std::move(*prepared);
  }
  take_calls(*configuration);
  co_return co_await write_all(context, to, row, *configuration, *account, given.sip_options);
}

Task<> follow_with_sip(RequestContext& context, Row former) {
  const auto rows = get_all(context.db);
  if (!rows) co_return;
  const auto moved = std::ranges::find(*rows, former.zone_id, &Row::zone_id);
  if (moved != rows->end() && moved->sip_acc_id == former.sip_acc_id) {
    if (moved->device_id == former.device_id) co_return;  // and back
    const auto copied = co_await copy_sip(context.leader, *former.device_id, *moved, *rows);
    if (!copied) {
      co_return audio_common::log::error(log_target, "Paging source {} has left its SIP account on device {}: {}",
                                         text(former.id), text(*former.device_id),
                                         without_device_answer(copied.error()));
    }
  }
  co_await clean_former_device(context, std::move(former));
}

}  // namespace zoa_edge_api::paging_source
