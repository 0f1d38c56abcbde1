#include "zoa-edge-api/resource_impls/paging_source/deletion.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/api_clients/rpc/certificate_management/certificate_management.h"
#include "zoa-edge-api/api_clients/rpc/sip/sip_client.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_account.h"

namespace zoa_edge_api::paging_source {

namespace {

namespace log = audio_common::log;

// What makes the source again, under the same ids.
Result<RollbackParameters> recreation(const AudioSite& site, const Row& row) {
  const auto chain = find_paging_zone_selection_chain(site, row.zone_id, row.source_type);
  if (!chain) return passed_on(chain);
  if (!row.device_id && !chain->external_source) {
    return failure(ErrorKind::Conflict, "Options not matching expected source type.");
  }
  const auto instance = build_instance(site, row);
  if (!instance) return passed_on(instance);
  const Destinations destinations = destinations_of(*chain->zone);
  const double gain_offset = instance->gain_offset.value_or(0.0);

  if (const ExternalSource* const external = chain->external_source) {
    return undo::CreateExternalPagingSource{.zone_id = row.zone_id,
                                            .external_rtp_source = {.port = external->host().port,
                                                                    .address = external->host().address,
                                                                    .nice_name = instance->nice_name,
                                                                    .id = external->id,
                                                                    .latency = instance->latency,
                                                                    .gain_offset = gain_offset,
                                                                    .sound_profile = instance->sound_profile},
                                            .owner = instance->owner,
                                            .prio = instance->prio,
                                            .devices = destinations.devices,
                                            .physical_zones = destinations.physical_zones,
                                            .dest_conf_id = chain->config->id,
                                            .source_select_id = chain->selection->id};
  }
  return undo::CreateAudioSitePagingSource{.zone_id = row.zone_id,
                                           .device_id = *row.device_id,
                                           .source_type = row.source_type,
                                           .nice_name = instance->nice_name,
                                           .owner = instance->owner,
                                           .sound_profile = instance->sound_profile,
                                           .latency = instance->latency,
                                           .gain_offset = gain_offset,
                                           .prio = instance->prio,
                                           .devices = destinations.devices,
                                           .physical_zones = destinations.physical_zones,
                                           .dest_conf_id = chain->config->id,
                                           .source_select_id = chain->selection->id};
}

Task<Result<>> remove_account_if_there(RequestContext& context, const Row& row) {
  if (!row.device_id || !row.sip_acc_id) co_return Result<>();
  const auto account = co_await sip::get_sip_account(context.leader, *row.device_id, *row.sip_acc_id);
  if (!account) co_return passed_on(account);
  if (!*account) co_return Result<>();
  co_return co_await remove_account(context, *row.device_id, **account);
}

void log_missing(std::string_view alias) { log::info(log_target, "CA Certificate \"{}\" not found", alias); }

Task<Result<>> remove_certificates(RequestContext& context, const Row& row) {
  remove_client_certificate_after_commit(context, *row.device_id, row.client_certificate_alias);
  return remove_ca_certificates(context, *row.device_id, row.ca_certificate_aliases, log_missing);
}

// The batch can't be undone, so it comes last; and a replacement, which may fail after it, doesn't come here.
Task<Result<>> remove_stranded(Change& change, const AudioSite& site, const Row& row, const ZoneChain& chain) {
  if (row.device_id && site.device(*row.device_id)) {
    const auto account = co_await remove_account_if_there(change.context, row);
    if (!account) co_return account;
    const auto certificates = co_await remove_certificates(change.context, row);
    if (!certificates) co_return certificates;
  }
  change.rows.remove(row.id);
  const Batch batch = remove_stranded_paging_source(chain, row.source_type);
  co_return co_await send_batch(change.context, batch);
}

}  // namespace

Task<Result<>> remove_paging_source(Change& change, const AudioSite& site, const Row& row) {
  RequestContext& context = change.context;
  const auto checkpoint = recreation(site, row);
  if (!checkpoint) co_return passed_on(checkpoint);
  const auto batch = remove_audio_site_paging_source(site, row.zone_id, row.device_id, row.source_type);
  if (!batch) co_return passed_on(batch);

  const auto removed = co_await remove_account_if_there(context, row);
  if (!removed) co_return removed;
  co_await save_checkpoint(context, *checkpoint);
  const auto sent = co_await send_batch(context, *batch);
  if (!sent) co_return sent;
  change.rows.remove(row.id);

  if (!row.device_id) co_return Result<>();
  co_return co_await remove_certificates(context, row);
}

void announce_removal(Change& change, const AudioSite& site, const Row& row) {
  std::vector<ResourceChange> changes;
  add_availability(changes, PatchOperation::Add, site, change.rows.all(), row.device_id);
  changes.push_back(ResourceChange::remove(instance_path(instances_path, row.id)));
  change.context.notify(std::move(changes));
  change.context.publish_empty_payload(row.id);
}

Task<Result<>> delete_paging_source(Change& change, Uuid id) {
  auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  const auto row = change.rows.get(id);
  if (!row) co_return passed_on(row);
  const auto stranded = find_stranded_chain(*site, row->zone_id, row->source_type);
  auto removal = stranded ? remove_stranded(change, *site, *row, *stranded) : remove_paging_source(change, *site, *row);
  const auto removed = co_await std::move(removal);
  if (!removed) co_return removed;
  site = change.context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  announce_removal(change, *site, *row);
  co_return Result<>();
}

Task<> clean_devices(RequestContext& context, const Rows& rows) {
  for (const Row& row : rows) {
    if (!row.device_id) continue;
    const Uuid device = *row.device_id;
    if (kind_of(row.source_type).is.sip && row.sip_acc_id) {
      const auto removed = co_await sip::remove_sip_account(context.leader, device, *row.sip_acc_id);
      if (!removed) {
        log::warn(log_target, "Sip account {} could not be removed on device {}: {}", *row.sip_acc_id, text(device),
                  removed.error().text());
      }
    }
    const auto deleted =
        co_await certificate_management::delete_certificates(context.leader, device, row.ca_certificate_aliases);
    if (!deleted) log::warn(log_target, "Unable to remove ca certificates: {}", deleted.error().text());
    if (const auto& alias = row.client_certificate_alias) co_await remove_client_certificate(context, device, *alias);
  }
  log::info(log_target, "Paging source cleanup complete.");
}

}  // namespace zoa_edge_api::paging_source
