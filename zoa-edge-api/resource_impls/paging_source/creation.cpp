#include "zoa-edge-api/resource_impls/paging_source/creation.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/deletion.h"
#include "zoa-edge-api/resource_impls/paging_source/device_input.h"
#include "zoa-edge-api/resource_impls/paging_source/priorities.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_changes.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_details.h"

namespace zoa_edge_api::paging_source {

namespace {

// What the request comes to, before anything is changed.
struct Plan {
  Row row;
  Destinations destinations;
  SoundSettings sound;
};

Result<Plan> make_plan(const Change& change, const AudioSite& site, const Uuid& id,
                       const PagingSourceCreateProperties& body) {
  const PagingKind& kind = kind_of(body.kind.type());
  Plan plan{.destinations = body.kind.options().destinations.value_or(Destinations())};
  Row& row = plan.row;
  row.id = id;
  row.zone_id = audio_common::random_uuid();
  row.source_type = kind.type;
  row.use_default_sound_profile = !body.sound_profile || body.sound_profile == SoundProfileSetting::Default;
  row.use_default_latency = !body.latency || body.latency == LatencySetting::Default;
  row.device_id = body.kind.device_id();
  if (!row.device_id && !kind.is.external) {
    const auto chosen =
        Availabilities(site, change.rows.all()).select_intermediary_device(kind.type, plan.destinations);
    if (!chosen) return passed_on(chosen);
    row.device_id = *chosen;
  }
  if (kind.is.talkback) plan.destinations = {.devices = {*row.device_id}};

  const auto sound = resolve_sound_and_latency(change.context.db, {body.sound_profile, body.latency});
  if (!sound) return passed_on(sound);
  plan.sound = *sound;
  if (row.device_id) {
    const auto free = check_device(site, change.rows.all(), *row.device_id, kind.type);
    if (!free) return passed_on(free);
  }
  return plan;
}

Task<Result<>> set_up_device(RequestContext& context, Row& row, const PagingSourceCreateProperties& body) {
  const auto switched = co_await set_up_input(context, *row.device_id, row.source_type);
  if (!switched || !kind_of(row.source_type).is.sip) co_return switched;
  co_return co_await set_up_sip(context, *row.device_id, row, body.nice_name, body.kind.options().sip);
}

Result<Batch> make_batch(const AudioSite& site, const Plan& plan, const PriorityPlacement& placement,
                         const PagingSourceCreateProperties& body) {
  const Row& row = plan.row;
  const NewPagingZone zone{row.zone_id,       body.nice_name,     body.owner,
                           plan.destinations, placement.priority, placement.moves};
  const double gain_offset = body.gain_offset.value_or(0.0);
  if (row.device_id) {
    return create_audio_site_paging_source(site, zone, *row.device_id, row.source_type, plan.sound, gain_offset);
  }
  const ExternalRtpHost host = body.kind.options().external_rtp_host.value_or(ExternalRtpHost());
  const SoundChoice sound = as_choice(plan.sound);
  return create_external_paging_source(site, zone,
                                       {.port = host.port,
                                        .address = host.multicast_address,
                                        .nice_name = body.nice_name,
                                        .id = site.external_source(row.id) ? audio_common::random_uuid() : row.id,
                                        .latency = sound.latency,
                                        .gain_offset = gain_offset,
                                        .sound_profile = sound.sound_profile});
}

void announce_creation(Change& change, const AudioSite& site, const Row& row, PagingSourceReadProperties instance,
                       const PriorityPlacement& placement) {
  instance.active = zone_source_flag(site, row.zone_id);
  std::vector changes{ResourceChange::add(instance_path(instances_path, row.id), json::value(instance))};
  add_availability(changes, PatchOperation::Replace, site, change.rows.all(), row.device_id);
  changes.insert(changes.end(), placement.notifications.begin(), placement.notifications.end());
  change.context.notify(std::move(changes));
  change.context.publish_paging_source_active(row.id, *instance.active);
}

}  // namespace

Task<Result<PagingSourceReadProperties>> create_paging_source(Change& change, Uuid id,
                                                              const PagingSourceCreateProperties& body, bool minimal,
                                                              std::optional<Row> replaced) {
  RequestContext& context = change.context;
  auto site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  auto plan = make_plan(change, *site, id, body);
  if (!plan) co_return passed_on(plan);
  Row& row = plan->row;

  if (row.device_id) {
    const auto ready = co_await set_up_device(context, row, body);
    if (!ready) co_return passed_on(ready);
    // SIP makes its source appear; else the site has seldom changed meanwhile, and reading it is most of the work.
    if (kind_of(row.source_type).is.sip || !context.leader.is_current(site->stamp)) {
      site = co_await read_site_showing(context, row.device_id, row.source_type);
      if (!site) co_return passed_on(site);
      follow_paging_zones(change, *site);  // others may have taken the device's source meanwhile
      const auto still_free = check_device(*site, change.rows.all(), *row.device_id, row.source_type);
      if (!still_free) co_return passed_on(still_free);
    }
  }

  const PriorityPlacement placement = place_priority(body.prio, *site, change.rows.all(), row.zone_id);
  const auto batch = make_batch(*site, *plan, placement, body);
  if (!batch) co_return passed_on(batch);
  const undo::RemoveAudioSitePagingSource checkpoint{row.zone_id, row.device_id, row.source_type, placement.moves};
  co_await save_checkpoint(context, checkpoint);
  const auto sent = co_await send_batch(context, *batch);
  if (!sent) co_return passed_on(sent);
  change.rows.insert(row);

  site = read_site_in_step(change);
  if (!site) co_return passed_on(site);
  auto instance = co_await build_instance_by_id(context.leader, *site, row, minimal);
  if (!instance) co_return instance;
  if (replaced) announce_removal(change, *site, *replaced);
  announce_creation(change, *site, row, *instance, placement);
  co_return instance;
}

Task<Result<PagingSourceReadProperties>> replace_paging_source(Change& change, Uuid id,
                                                               const PagingSourceCreateProperties& body) {
  const auto removed = co_await remove_paging_source(change, id, true);
  if (!removed && removed.error().kind != ErrorKind::DatabaseEntryNotFound) {
    audio_common::log::error(log_target, "Existing instance could not be removed. Replace operation failed");
    co_return passed_on(removed);
  }
  std::optional<Row> replaced;
  if (removed) replaced = *removed;
  co_return co_await create_paging_source(change, id, body, false, replaced);
}

}  // namespace zoa_edge_api::paging_source
