#include "zoa-edge-api/resource_impls/paging_source/rollback.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"
#include "zoa-edge-api/api_clients/rpc/param_cgi/param_cgi.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"
#include "zoa-edge-api/resource_impls/paging_source/priorities.h"

namespace zoa_edge_api::paging_source {

namespace {

namespace store = certificate_management;

// Devices

Task<Result<>> replay(RequestContext& context, const undo::ResetSipConfiguration& step) {
  return sip::set_sip_configuration(context.leader, step.device_id, step.settings);
}

Task<Result<>> replay(RequestContext& context, const undo::SetSipAccount& step) {
  return sip::set_sip_account(context.leader, step.device_id, step.account);
}

Task<Result<>> replay(RequestContext& context, const undo::RemoveSipAccount& step) {
  return sip::remove_sip_account(context.leader, step.device_id, step.account_id);
}

Task<Result<>> replay(RequestContext& context, const undo::SetAudioCodecs& step) {
  return sip::set_audio_codecs(context.leader, step.device_id, step.codecs);
}

Task<Result<>> replay(RequestContext& context, const undo::EnableEchoCancelling& step) {
  return param_cgi::enable_echo_cancelling(context.leader, step.device_id);
}

Task<Result<>> replay(RequestContext& context, const undo::DisableEchoCancelling& step) {
  return param_cgi::disable_echo_cancelling(context.leader, step.device_id);
}

Task<Result<>> replay(RequestContext& context, const undo::RestoreLineIn& step) {
  if (step.audio_support) return param_cgi::enable_audio_support_full_duplex(context.leader, step.device_id);
  return param_cgi::disable_audio_support(context.leader, step.device_id);
}

template <class T>
Result<> outcome_of(const store::CertificateResult<T>& result) {
  if (!result) return internal_error("{}", result.error().text());
  return {};
}

// A device refuses the whole list for one that it has.
Task<Result<>> replay(RequestContext& context, const undo::InstallCaCertificates& step) {
  std::vector<CaCertificate> lacking;
  for (const CaCertificate& certificate : step.certificates) {
    const auto found = co_await store::get_certificate_information(context.leader, step.device_id, certificate.alias);
    if (found) continue;
    if (!store::is_not_found(found)) co_return outcome_of(found);
    lacking.push_back(certificate);
  }
  const auto loaded = co_await store::load_ca_certificates(context.leader, step.device_id, lacking);
  co_return outcome_of(loaded);
}

Task<Result<>> replay(RequestContext& context, const undo::UninstallCertificate& step) {
  const auto removed = co_await store::remove_certificate_with_retry(context.leader, context.clock, step.device_id,
                                                                     step.certificate_alias);
  co_return outcome_of(removed);
}

Task<Result<>> replay(RequestContext& context, const undo::UninstallCertificates& step) {
  const auto removed = co_await store::delete_certificates(context.leader, step.device_id, step.certificate_aliases);
  co_return outcome_of(removed);
}

// The site. The defaults are still those from before the change, which was not committed.

NewPagingZone former_zone(const auto& step, const std::optional<std::string>& nice_name) {
  return {.id = step.zone_id,
          .nice_name = nice_name,
          .owner = step.owner,
          .destinations = {step.physical_zones, step.devices},
          .prio = step.prio,
          .destination_config = step.dest_conf_id,
          .selection = step.source_select_id,
          .is_put_back = true};
}

// What the source didn't have, it doesn't get from the defaults either.
Result<SoundSettings> former_sound(const DbReader& db, const auto& values) {
  return resolve_sound_and_latency_update(db, {values.sound_profile, values.latency});
}

Task<Result<>> replay(RequestContext& context, const undo::CreateExternalPagingSource& step) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  if (site->zone(step.zone_id)) co_return Result<>();
  ExternalSourceRollbackData source = step.external_rtp_source;
  const auto sound = former_sound(context.db, source);
  if (!sound) co_return passed_on(sound);
  source.sound_profile = as_choice(*sound).sound_profile;
  source.latency = as_choice(*sound).latency;
  const Batch batch = create_external_paging_source(*site, former_zone(step, source.nice_name), source);
  const auto sent = co_await send_batch(context, batch);
  if (sent) audio_common::log::info(log_target, "Done with rollback...");
  co_return sent;
}

Task<Result<>> replay(RequestContext& context, const undo::CreateAudioSitePagingSource& step) {
  const auto site = co_await read_site_showing(context, step.device_id, step.source_type);
  if (!site) co_return passed_on(site);
  if (site->zone(step.zone_id)) co_return Result<>();
  const auto sound = former_sound(context.db, step);
  if (!sound) co_return passed_on(sound);
  const auto batch = create_audio_site_paging_source(*site, former_zone(step, step.nice_name), step.device_id,
                                                     step.source_type, *sound, step.gain_offset);
  if (!batch) co_return passed_on(batch);
  co_return co_await send_batch(context, *batch);
}

Task<Result<>> replay(RequestContext& context, const undo::RemoveAudioSitePagingSource& step) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  Batch batch;
  build_selection_prio_ops(batch, moves_undone(step.audio_site_priority_patch, *site));
  if (site->zone(step.zone_id)) {
    std::ranges::move(remove_audio_site_paging_source(*site, step.zone_id, step.device_id, step.source_type),
                      std::back_inserter(batch));
  }
  co_return co_await send_batch(context, batch);
}

// Sends nothing where nothing would change: a change of the defaults has one of these for every source, and with a
// leader that is down each would be tried twice.
Task<Result<>> replay(RequestContext& context, const undo::RevertUpdatePagingSource& step) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  const auto sound = former_sound(context.db, step);
  if (!sound) co_return passed_on(sound);
  std::optional<std::int16_t> prio;
  if (step.prio) prio = resolve_paging_prio(*step.prio, *site, step.zone_id);
  auto batch = revert_paging_source(*site, step, *sound, prio);
  if (!batch) co_return passed_on(batch);

  PriorityMoves others = moves_undone(step.audio_site_priority_patch, *site);
  std::erase_if(others, [&](const auto& other) { return site->source_selection(other.id)->prio == other.prio; });
  build_selection_prio_ops(*batch, others);
  if (batch->empty()) co_return Result<>();
  co_return co_await send_batch(context, *batch);
}

}  // namespace

Task<Result<>> execute_rollback_step(RequestContext& context, const RollbackParameters& checkpoint) {
  return std::visit([&](const auto& step) { return replay(context, step); }, checkpoint);
}

}  // namespace zoa_edge_api::paging_source
