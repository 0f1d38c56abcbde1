#include "zoa-edge-api/resource_impls/paging_source/change.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/deletion.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_changes.h"

namespace zoa_edge_api::paging_source {

namespace {

// What a source plays, for the log.
std::string named(const Row& row) {
  const std::string_view kind = kind_of(row.source_type).display_name;
  return row.device_id ? fmt::format("{} of device {}", kind, text(*row.device_id)) : std::string(kind);
}

}  // namespace

Result<Change> Change::begin(RequestContext& context, FollowedSite& followed) {
  auto rows = get_all(context.db);
  if (!rows) return passed_on(rows);
  return Change{context, {std::move(*rows), context.writes}, followed};
}

void follow_paging_zones(Change& change, const AudioSite& site) {
  if (site.stamp && site.stamp == change.followed.stamp) return;
  bool all_play = true;
  const Rows rows = change.rows.all();
  for (Row row : rows) {
    const ZoneChain chain = walk_zone(site, row.zone_id);
    if (!chain.zone) {
      forget(change, site, row);
      continue;
    }
    if (chain.selection) change.followed.selections[row.zone_id] = chain.selection->id;
    const auto type = chain.type();
    all_play &= type.has_value();
    // A stream keeps the device that may have an account of it.
    const auto device = chain.source ? chain.source->device.id : row.device_id;
    if (!type || (row.source_type == *type && row.device_id == device)) continue;
    const Row former = row;
    row.source_type = *type;
    row.device_id = device;
    change.rows.update(row);
    log_after_commit(change.context, fmt::format("Paging source {} follows its zone to {}.", text(row.id), named(row)));
    std::vector<Uuid>& to_follow = change.accounts_to_follow;
    if (former.sip_acc_id && former.device_id != device && std::ranges::count(to_follow, row.zone_id) == 0) {
      to_follow.push_back(row.zone_id);
      change.context.after_commit([&context = change.context, former] { return follow_with_sip(context, former); });
    }
  }
  for (const Zone* zone : paging_source_zones(site)) {
    if (change.rows.of_zone(zone->id)) continue;
    const ZoneChain chain = walk_zone(site, zone->id);
    const bool is_stream_of_others = chain.external_source && !zone->has(ZoneTag::InternalCreated);
    if (!chain.type() || is_stream_of_others) continue;
    if (change.rows.has_given_up(zone->id)) {  // it is being replaced, and goes after the commit
      all_play = false;
      continue;
    }
    Row row{{.zone_id = zone->id, .source_type = *chain.type()}, audio_common::random_uuid()};
    if (chain.source) row.device_id = chain.source->device.id;
    change.rows.insert(row);
    log_after_commit(change.context,
                     fmt::format("Adopted zone {} as paging source {}, {}.", text(zone->id), text(row.id), named(row)));
  }
  if (!all_play) return;
  change.context.after_commit([&followed = change.followed.stamp, stamp = site.stamp]() -> Task<> {
    followed = stamp;
    co_return;
  });
}

Result<AudioSite> read_site_in_step(Change& change) {
  auto site = change.context.leader.read_audio_site_data();
  if (site) follow_paging_zones(change, *site);
  return site;
}

void log_after_commit(RequestContext& context, std::string line) {
  context.after_commit([line = std::move(line)]() -> Task<> {
    audio_common::log::info(log_target, "{}", line);
    co_return;
  });
}

Task<> save_checkpoint(RequestContext& context, const RollbackParameters& checkpoint) {
  return context.save_checkpoint(json::compact(checkpoint));
}

Task<Result<>> send_batch(RequestContext& context, const Batch& batch) {
  return context.leader.send_json_patch_batch(json::compact(batch));
}

Task<Result<AudioSite>> read_site_showing(RequestContext& context, std::optional<Uuid> device, PagingSourceType type) {
  constexpr int attempts = 4;
  for (int attempt = 1;; ++attempt) {
    auto site = context.leader.read_audio_site_data();
    const bool awaited = site && device && kind_of(type).is.sip && !find_device_source(*site, *device, type);
    if (!awaited || attempt == attempts) co_return site;
    co_await context.clock.sleep(std::chrono::seconds(attempt));
  }
}

Result<> check_device(const AudioSite& site, const Rows& rows, const Uuid& device, PagingSourceType type) {
  if (site.device(device)) return Availabilities(site, rows).check_device_availability(type, device);
  return failure(ErrorKind::ResourceInstanceNotFound, "Provided deviceId {} did not exist in the site.", text(device));
}

void add_availability(std::vector<ResourceChange>& changes, PatchOperation kind, const AudioSite& site,
                      const Rows& rows, const std::optional<Uuid>& device) {
  const auto entry = device ? Availabilities(site, rows).build_availability(*device) : std::nullopt;
  if (entry) changes.push_back({kind, instance_path(availabilities_path, *device), json::value(*entry)});
}

undo::RevertUpdatePagingSource present_values(const Row& row, const ZoneChain& chain) {
  const SoundChoice sound = sound_choice_of(row, chain);
  Destinations destinations = destinations_of(*chain.zone);
  undo::RevertUpdatePagingSource values{.zone_id = row.zone_id,
                                        .current_source_type = row.source_type,
                                        .current_zone_id = row.zone_id,
                                        .nice_name = chain.zone->nice_name,
                                        .sound_profile = sound.sound_profile,
                                        .latency = sound.latency,
                                        .physical_zones = std::move(destinations.physical_zones),
                                        .devices = std::move(destinations.devices)};
  if (chain.selection->prio) values.prio = *chain.selection->prio;
  values.gain_offset = chain.gain_offset();
  if (const ExternalSource* const external = chain.external_source) {
    values.external_rtp_host = {external->host().address, external->host().port};
  } else {
    values.current_device_id = values.target_device_id = chain.source->device.id;
  }
  return values;
}

}  // namespace zoa_edge_api::paging_source
