#include "zoa-edge-api/resource_impls/paging_source/handle_events.h"

#include <algorithm>
#include <unordered_set>

#include "audio_common/logging.h"
#include "base/text.h"
#include "zoa-edge-api/records/paging_kinds.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/priorities.h"

namespace zoa_edge_api::paging_source {

namespace {

namespace log = audio_common::log;
using json::Object;

constexpr std::string_view target = "zoa_dezu_api::resource_impls::paging_source::handle_events";

struct SchedulableSourceSelection {
  std::string type;
  std::optional<std::string> nice_name;
  std::vector<std::string> tags;
  Uuid id;
  std::optional<Reference> source_selection;
};
constexpr auto describe(json::As<SchedulableSourceSelection>) {
  using T = SchedulableSourceSelection;
  using json::member;
  return json::record("SchedulableSourceSelection", json::open, member("type", &T::type),
                      member("niceName", &T::nice_name), member("tags", &T::tags), member("id", &T::id),
                      member("sourceSelection", &T::source_selection));
}

// A notification that concerns us, with the site and the rows as they are now.
struct Event : Change {
  const AudioSite& site;
  const AudioSiteNotificationBody& body;
  std::string_view record;
  bool of_member;  // not of the record as a whole

  template <class T>
  Result<T> value() const {
    auto read = json::read<T>(*body.value);
    if (!read) return internal_error("{}", read.error().message());
    return std::move(*read);
  }

  std::optional<Uuid> record_id_or_log() const {
    const auto id = audio_common::parse_uuid(record);
    if (!id)
      log::error(target, "Got invalid UUID in path from Audio site: {}. Path: {}", id.error().message(), body.path);
    return id ? std::optional(*id) : std::nullopt;
  }
};

ResourceChange instance_replaced(const Row& row, Object members) {
  return ResourceChange::replace(instance_path(instances_path, row.id), std::move(members));
}

// Or the center would take it for active, or silent, for ever.
void forget(Change& change, const Row& row) {
  change.rows.remove(row.id);
  change.context.publish_empty_payload(row.id);
}

// A zone that we made goes with its source, by that batch; a source whose zone the leader keeps stays.
Task<Result<>> forget_with_zone(Change& change, const Row& row, const Zone& zone, Batch removal) {
  if (zone.has(ZoneTag::InternalCreated)) {
    const auto sent = co_await send_batch(change.context, removal);
    if (!sent) co_return sent;
    change.context.notify({ResourceChange::remove(instance_path(instances_path, row.id))});
  }
  forget(change, row);
  co_return Result<>();
}

void forget_sources_without_zone(Change& change, const AudioSite& site) {
  const Rows rows = change.rows.all();
  for (const Row& row : rows) {
    if (!site.zone(row.zone_id)) forget(change, row);
  }
}

void log_if_kept(const Row& row, const Result<>& forgotten) {
  if (!forgotten) log::error(target, "Failed to delete {}. {}", text(row.id), forgotten.error().text());
}

Result<> zone_destinations(Event& event) {
  const auto id = event.record_id_or_log();
  const auto row = id ? event.rows.of_zone(*id) : std::nullopt;
  const Zone* const zone = row ? event.site.zone(*id) : nullptr;
  if (!zone) return {};
  const Object options{{"destinations", json::value(destinations_of(*zone))}};
  event.context.notify({instance_replaced(*row, {{"options", options}})});
  return {};
}

Result<> zone_removed(Event& event) {
  const auto id = audio_common::parse_uuid(event.record);
  if (!id) {
    log::warn(target, "{}. Failed to parse provided zone id: {}", id.error().message(), event.record);
    return {};
  }
  forget_sources_without_zone(event, event.site);
  return {};
}

Result<> selection_source_moved(Event& event) {
  const auto reference = event.value<Reference>();
  if (!reference) return passed_on(reference);
  const auto id = audio_common::parse_uuid(event.record);
  if (!id) return internal_error("Failed to parse resource id. {}", id.error().message());
  const Source* const source = event.site.source(reference->id);
  if (!source) log::warn(target, "Failed to locate source with id {}", text(reference->id));
  if (!source || source->content_class != "paging") return {};

  const auto zone = zones_of_source_selection(event.site, *id);
  if (!zone) return passed_on(zone);
  if (!event.rows.of_zone((*zone)->id)) {
    log::warn(target, "No entry with zone id {} found in database.", text((*zone)->id));
  }
  follow_paging_zones(event, event.site);
  return {};
}

Result<> selection_added(Event& event) {
  follow_paging_zones(event, event.site);
  return {};
}

Result<> active_state(Event& event) {
  const auto source = event.record_id_or_log();
  if (!source) return {};
  const auto status = event.value<SourceStatus>();
  if (!status) return passed_on(status);
  const SourceSelection* const selection = event.site.selection_of_source(*source);
  if (!selection) return {};
  const auto& configs = event.site.destination_configs;
  const auto config =
      std::ranges::find_if(configs, [&](const auto& c) { return refers_to(c.source_selections, selection->id); });
  if (config == configs.end()) {
    log::warn("zoa_dezu_api::api_clients::rpc::audio_site_client",
              "Source selection '{}' is not referenced by any destination config", text(selection->id));
    return {};
  }
  const auto zone = std::ranges::find_if(
      event.site.zones, [&](const Zone& z) { return z.uses_config(config->id) && z.has(ZoneTag::PagingSource); });
  if (zone == event.site.zones.end()) return {};
  const auto row = event.rows.of_zone(zone->id);
  if (!row) return internal_error("Cold not resolve paging source id from paging zone");

  std::vector changes{instance_replaced(*row, {{"active", status->active}})};
  if (const auto enabled = status->input_enabled) {
    changes.push_back(instance_replaced(*row, {{"options", Object{{"inputEnabled", *enabled}}}}));
  }
  event.context.publish_paging_source_active(row->id, status->active);
  event.context.notify(std::move(changes));
  return {};
}

Result<> announce_availability(Event& event, const Uuid& device, PatchOperation kind) {
  std::optional<PagingSourceAvailability> entry;
  if (kind != PatchOperation::Remove) entry = Availabilities(event.site, event.rows.all()).build_availability(device);
  if (kind == PatchOperation::Add && !entry) {
    return internal_error("Could not find paging source availability for device {}", text(device));
  }
  event.context.notify({{kind, instance_path(availabilities_path, device), json::value(entry)}});
  return {};
}

Result<> announce_availability_of_record(Event& event, PatchOperation kind) {
  const auto id = audio_common::parse_uuid(event.record);
  if (!id) return internal_error("Could not parse resource id {}. {}", event.record, id.error().message());
  return announce_availability(event, *id, kind);
}

Result<> music_source_changed(Event& event) { return announce_availability_of_record(event, PatchOperation::Replace); }

Result<> schedulable_selection_added(Event& event) {
  const auto added = event.value<SchedulableSourceSelection>();
  if (!added) return passed_on(added);
  if (!added->source_selection) {
    return internal_error("Incoming scheduableSourceSelection was missing sourceSelection reference.");
  }
  const Uuid& id = added->source_selection->id;
  const SourceSelection* const selection = event.site.source_selection(id);
  if (!selection) return internal_error("Could not find device that belongs to sourceSelection with ID {}", text(id));
  const Source* const source = event.site.source(selection->source.id);
  if (!source) {
    return internal_error("Could not find device that belongs to source with ID {}", text(selection->source.id));
  }
  return announce_availability(event, source->device.id, PatchOperation::Replace);
}

// Forgets the sources whose zones select nothing any more. Those zones that we made go too, of which a notification
// takes only the first: the others have notifications of their own. A catch-up takes all, and keeps for the next one a
// source whose zone it can't remove.
Task<Result<>> forget_empty_zones(Change& change, const AudioSite& site, bool catching_up) {
  std::unordered_set<Uuid> ours;  // most configs select nothing: no search for the zones of all those
  for (const Row& row : change.rows.all()) {
    if (const auto chain = walk_zone(site, row.zone_id, WalkTo::config)) ours.insert(chain->config->id);
  }
  for (const DestinationConfig& config : site.destination_configs) {
    if (!config.source_selections.empty() || !ours.contains(config.id)) continue;
    const Zone* const zone = zone_using_config(site, config.id);
    const auto row = change.rows.of_zone(zone->id);
    if (!row) continue;
    Batch batch;
    build_remove_op(batch, "zones", zone->id);
    const auto forgotten = co_await forget_with_zone(change, *row, *zone, std::move(batch));
    if (!catching_up && zone->has(ZoneTag::InternalCreated)) co_return forgotten;
    log_if_kept(*row, forgotten);
  }
  co_return Result<>();
}

// Forgets the sources whose device has left the site, taken its source along and left their selection behind: one of
// them fails the collection and the status. A source that is missing from a device of the site may yet come back.
Task<> forget_sources_without_device(Change& change, const AudioSite& site) {
  const Rows rows = change.rows.all();
  for (const Row& row : rows) {
    if (!row.device_id || site.device(*row.device_id)) continue;
    const auto chain = find_stranded_chain(site, row.zone_id, row.source_type);
    if (!chain || chain->source) continue;
    Batch batch = remove_stranded_paging_source(*chain, row.source_type);
    const auto forgotten = co_await forget_with_zone(change, row, *chain->zone, std::move(batch));
    log_if_kept(row, forgotten);
  }
}

Task<Result<>> selection_removed(Event& event) {
  follow_paging_zones(event, event.site);  // another one may have taken its place before
  return forget_empty_zones(event, event.site, false);
}

Task<Result<>> source_removed(Event& event) {
  co_await forget_sources_without_device(event, event.site);
  co_return Result<>();
}

Task<Result<>> device_changed(Event& event) {
  const bool is_removal = event.body.op == PatchOperation::Remove;
  const auto announced =
      announce_availability_of_record(event, is_removal && event.of_member ? PatchOperation::Replace : event.body.op);
  if (announced && is_removal) co_await forget_sources_without_device(event, event.site);
  co_return announced;
}

template <Result<> (*handle)(Event&)>
Task<Result<>> at_once(Event& event) {
  co_return handle(event);
}

struct Handler {
  std::string_view collection;
  std::optional<PatchOperation> op;  // none: any
  std::string_view member;           // empty: any, or none
  bool needs_value;
  Task<Result<>> (*handle)(Event&);
};
constexpr Handler handlers[] = {
    {"zones", PatchOperation::Replace, "childZones", false, at_once<zone_destinations>},
    {"zones", PatchOperation::Replace, "childDevices", false, at_once<zone_destinations>},
    {"zones", PatchOperation::Remove, "", false, at_once<zone_removed>},
    {"sourceSelections", PatchOperation::Replace, "source", true, at_once<selection_source_moved>},
    {"sourceSelections", PatchOperation::Remove, "", false, selection_removed},
    {"sourceSelections", PatchOperation::Add, "", false, at_once<selection_added>},
    {"sources", PatchOperation::Remove, "", false, source_removed},
    {"sources", PatchOperation::Replace, "status", true, at_once<active_state>},
    {"externalSources", PatchOperation::Replace, "status", true, at_once<active_state>},
    {"devices", std::nullopt, "", false, device_changed},
    {"musicSourceDevice", std::nullopt, "", false, at_once<music_source_changed>},
    {"schedulableSourceSelections", PatchOperation::Add, "", true, at_once<schedulable_selection_added>},
};

// Null for a change that doesn't concern us.
Result<const Handler*> handler_for(const AudioSiteNotificationBody& body, std::string_view topic,
                                   std::span<const std::string_view> parts) {
  const auto unreadable = [&] { return internal_error("Failed to parse incoming MQTT path. {}", topic); };
  if (parts.size() < 4) return unreadable();
  for (const Handler& handler : handlers) {
    if (handler.collection != parts[2] || handler.op.value_or(body.op) != body.op) continue;
    if (handler.needs_value && !body.value) continue;
    if (handler.member.empty()) return &handler;
    if (parts.size() != 5) return unreadable();
    if (handler.member == parts[4]) return &handler;
  }
  return nullptr;
}

}  // namespace

bool follows_collection(std::string_view collection) {
  return std::ranges::find(handlers, collection, &Handler::collection) != std::end(handlers);
}

Task<Result<>> handle_site_change(RequestContext& context, Echoes& echoes, const AudioSiteNotificationBody& body,
                                  std::string_view topic) {
  const auto parts = base::split(topic, '/');
  // Most of what a batch comes back as ends here, before the site file is read.
  const auto handler = handler_for(body, topic, parts);
  if (!handler) co_return passed_on(handler);
  if (!*handler || echoes.take(body.op, parts[2], parts[3])) co_return Result<>();

  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  auto change = Change::begin(context, echoes);
  if (!change) co_return passed_on(change);
  Event event{std::move(*change), *site, body, parts[3], parts.size() > 4};
  co_return co_await (*handler)->handle(event);
}

Task<Result<>> catch_up_with_site(RequestContext& context, Echoes& echoes) {
  echoes = {};  // they may be among the missed
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  auto change = Change::begin(context, echoes);
  if (!change) co_return passed_on(change);
  forget_sources_without_zone(*change, *site);
  follow_paging_zones(*change, *site);
  co_await forget_sources_without_device(*change, *site);
  co_return co_await forget_empty_zones(*change, *site, true);
}

}  // namespace zoa_edge_api::paging_source
