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

// What makes the source again, under the same ids; none for one that others have broken.
std::optional<RollbackParameters> recreation(const AudioSite& site, const Row& row) {
  const ZoneChain chain = walk_zone(site, row.zone_id);
  if (!chain.type()) return std::nullopt;
  const SoundChoice sound = sound_choice_of(row, chain);
  Destinations destinations = destinations_of(*chain.zone);
  const double gain_offset = chain.gain_offset().value_or(0.0);

  if (const ExternalSource* const external = chain.external_source) {
    return undo::CreateExternalPagingSource{.zone_id = row.zone_id,
                                            .external_rtp_source = {.port = external->host().port,
                                                                    .address = external->host().address,
                                                                    .nice_name = chain.zone->nice_name,
                                                                    .id = external->id,
                                                                    .latency = sound.latency,
                                                                    .gain_offset = gain_offset,
                                                                    .sound_profile = sound.sound_profile},
                                            .owner = chain.zone->owner,
                                            .prio = chain.selection->prio,
                                            .devices = std::move(destinations.devices),
                                            .physical_zones = std::move(destinations.physical_zones),
                                            .dest_conf_id = chain.config->id,
                                            .source_select_id = chain.selection->id};
  }
  const Uuid& device = chain.source->device.id;
  if (!site.device(device) || find_device_source(site, device, row.source_type) != chain.source) return std::nullopt;
  return undo::CreateAudioSitePagingSource{.zone_id = row.zone_id,
                                           .device_id = device,
                                           .source_type = row.source_type,
                                           .nice_name = chain.zone->nice_name,
                                           .owner = chain.zone->owner,
                                           .sound_profile = sound.sound_profile,
                                           .latency = sound.latency,
                                           .gain_offset = gain_offset,
                                           .prio = chain.selection->prio,
                                           .devices = std::move(destinations.devices),
                                           .physical_zones = std::move(destinations.physical_zones),
                                           .dest_conf_id = chain.config->id,
                                           .source_select_id = chain.selection->id};
}

Batch removal(const AudioSite& site, const Row& row) {
  return remove_audio_site_paging_source(site, row.zone_id, row.device_id, row.source_type);
}

Task<Result<>> remove_account_if_there(Change& change, const Row& row) {
  if (!row.sip_acc_id || sharers_of_account(change.rows.all(), row) > 1) co_return Result<>();
  const auto account = co_await sip::get_sip_account(change.context.leader, *row.device_id, *row.sip_acc_id);
  if (!account) co_return passed_on(account);
  if (!*account) co_return Result<>();
  co_return co_await remove_account(change.context, *row.device_id, **account);
}

void log_missing(std::string_view alias) { log::info(log_target, "CA Certificate \"{}\" not found", alias); }

Task<Result<>> remove_certificates(RequestContext& context, const Row& row) {
  remove_client_certificate_after_commit(context, *row.device_id, row.client_certificate_alias);
  return remove_ca_certificates(context, *row.device_id, row.ca_certificate_aliases, log_missing);
}

// What others have broken can't be made again, so it stays until its replacement holds.
Task<> remove_remains(RequestContext& context, Row row) {
  const auto site = context.leader.read_audio_site_data();
  if (!site || !site->zone(row.zone_id)) co_return;
  const Batch batch = removal(*site, row);
  const auto removed = co_await send_batch(context, batch);
  if (!removed) log::warn(log_target, "Zone {} could not be removed: {}", text(row.zone_id), removed.error().text());
}

void drop_row(Change& change, const Row& row) {
  change.rows.remove(row.id);
  change.followed.selections.erase(row.zone_id);
  change.context.publish_empty_payload(row.id);  // or the center would take it for active, or silent, for ever
}

// Whether what the zone played will not come back by itself. A device of the site may yet show its source again.
bool is_lost(const AudioSite& site, const Row& row, const ZoneChain& chain) {
  if (chain.gap != ZoneChain::Gap::source) return chain.gap != ZoneChain::Gap::none;
  return kind_of(row.source_type).is.external || !row.device_id || !site.device(*row.device_id) ||
         find_device_source(site, *row.device_id, row.source_type);
}

// Others may rewire a zone in several steps: what is only missing between two of them must not be taken for removed.
bool is_lost_by(const Uuid& removed, const Change& change, const Row& row, const ZoneChain& chain) {
  if (chain.gap_id == removed || row.device_id == removed) return true;
  const auto played = change.followed.selections.find(row.zone_id);
  return played != change.followed.selections.end() && played->second == removed;
}

}  // namespace

Task<Result<Row>> remove_paging_source(Change& change, Uuid id, bool is_replaced) {
  RequestContext& context = change.context;
  auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  const auto row = change.rows.get(id);
  if (!row) co_return row;
  const bool has_device = row->device_id && site->device(*row->device_id);
  if (has_device) {
    const auto removed = co_await remove_account_if_there(change, *row);
    if (!removed) co_return passed_on(removed);
    if (!context.leader.is_current(site->stamp)) site = read_site_in_step(change);
    if (!site) co_return passed_on(site);
    if (const auto still = change.rows.get(id); !still) co_return still;
  }

  const auto checkpoint = recreation(*site, *row);
  if (checkpoint) {
    co_await save_checkpoint(context, *checkpoint);
  } else if (has_device) {  // nothing may fail after the batch
    const auto removed = co_await remove_certificates(context, *row);
    if (!removed) co_return passed_on(removed);
  }
  if (checkpoint || !is_replaced) {
    const Batch batch = removal(*site, *row);
    const auto sent = co_await send_batch(context, batch);
    if (!sent) co_return passed_on(sent);
  } else {
    context.after_commit([&context, row = *row] { return remove_remains(context, row); });
  }
  drop_row(change, *row);
  // Its selection's removal is ours, and takes no source that others have parted from it.
  if (const SourceSelection* const played = walk_zone(*site, row->zone_id).selection) {
    std::erase_if(change.followed.selections, [&](const auto& last) { return last.second == played->id; });
  }
  if (checkpoint && has_device) {
    const auto removed = co_await remove_certificates(context, *row);
    if (!removed) co_return passed_on(removed);
  }
  co_return row;
}

void announce_removal(Change& change, const AudioSite& site, const Row& row) {
  std::vector<ResourceChange> changes;
  add_availability(changes, PatchOperation::Add, site, change.rows.all(), row.device_id);
  changes.push_back(ResourceChange::remove(instance_path(instances_path, row.id)));
  change.context.notify(std::move(changes));
}

Task<Result<>> delete_paging_source(Change& change, Uuid id) {
  const auto row = co_await remove_paging_source(change, id, false);
  if (!row) co_return passed_on(row);
  const auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  announce_removal(change, *site, *row);
  co_return Result<>();
}

void forget(Change& change, const AudioSite& site, const Row& row) {
  const auto chain = find_paging_zone_selection_chain(site, row.zone_id, row.source_type);
  log_after_commit(change.context,
                   fmt::format("Paging source {} is forgotten. {}", text(row.id), chain.error().text()));
  if (row.sip_acc_id && row.device_id && site.device(*row.device_id)) {
    change.context.after_commit([&context = change.context, row] { return clean_former_device(context, row); });
  }
  drop_row(change, row);
}

Task<Result<>> forget_lost_sources(Change& change, AudioSite site, std::optional<Uuid> removed) {
  const Rows rows = change.rows.all();
  for (const Row& row : rows) {
    const ZoneChain chain = walk_zone(site, row.zone_id);
    if (!chain.zone || !is_lost(site, row, chain) || (removed && !is_lost_by(*removed, change, row, chain))) continue;
    const bool is_ours = chain.zone->has(ZoneTag::InternalCreated);
    if (is_ours) {
      const Batch batch = removal(site, row);
      const auto sent = co_await send_batch(change.context, batch);
      if (!sent && removed) co_return sent;  // the catch-up tries it again
      if (!sent) {
        log::error(log_target, "Failed to delete {}. {}", text(row.id), sent.error().text());
        continue;
      }
    }
    forget(change, site, row);
    if (!is_ours) continue;
    auto left = change.context.leader.read_audio_site_data();  // the next one may have shared a record with it
    if (!left) co_return passed_on(left);
    site = std::move(*left);
    announce_removal(change, site, row);
  }
  co_return Result<>();
}

Task<> clean_device(RequestContext& context, Row row) {
  if (!row.device_id) co_return;
  const Uuid device = *row.device_id;
  if (row.sip_acc_id) {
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

Task<> clean_former_device(RequestContext& context, Row row) {
  const auto rows = get_all(context.db);
  if (!rows || sharers_of_account(*rows, row) > 0) row.sip_acc_id.reset();
  co_await clean_device(context, row);
}

}  // namespace zoa_edge_api::paging_source
