#include "zoa-edge-api/resource_impls/paging_source/handle_events.h"

#include <algorithm>

#include "audio_common/logging.h"
#include "base/text.h"
#include "zoa-edge-api/resource_impls/paging_source/availability.h"
#include "zoa-edge-api/resource_impls/paging_source/deletion.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"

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
struct Event {
  RequestContext& context;
  const PendingRows& rows;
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

Result<> zone_destinations(Event& event) {
  const auto id = event.record_id_or_log();
  const auto row = id ? event.rows.of_zone(*id) : std::nullopt;
  const Zone* const zone = row ? event.site.zone(*id) : nullptr;
  if (!zone) return {};
  const Object options{{"destinations", json::value(destinations_of(*zone))}};
  event.context.notify({instance_replaced(*row, {{"options", options}})});
  return {};
}

Result<> active_state(Event& event) {
  const auto source = event.record_id_or_log();
  if (!source) return {};
  const auto status = event.value<SourceStatus>();
  if (!status) return passed_on(status);
  for (const Row& row : event.rows.all()) {
    const SourceSelection* const selection = walk_zone(event.site, row.zone_id).selection;
    if (!selection || selection->source.id != *source) continue;
    std::vector changes{instance_replaced(row, {{"active", status->active}})};
    if (const auto enabled = status->input_enabled) {
      changes.push_back(instance_replaced(row, {{"options", Object{{"inputEnabled", *enabled}}}}));
    }
    event.context.publish_paging_source_active(row.id, status->active);
    event.context.notify(std::move(changes));
  }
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

Result<> device_changed(Event& event) {
  const bool has_lost_member = event.body.op == PatchOperation::Remove && event.of_member;
  return announce_availability_of_record(event, has_lost_member ? PatchOperation::Replace : event.body.op);
}

// Whom to tell of what. Whatever else these collections announce may have changed what a zone plays, and no more.
struct Handler {
  std::string_view collection;
  std::optional<PatchOperation> op;  // none: any
  std::string_view member;           // empty: any, or none
  bool needs_value;
  Result<> (*tell)(Event&);
};
constexpr Handler handlers[] = {
    {"zones", PatchOperation::Replace, "childZones", false, zone_destinations},
    {"zones", PatchOperation::Replace, "childDevices", false, zone_destinations},
    {"sources", PatchOperation::Replace, "status", true, active_state},
    {"externalSources", PatchOperation::Replace, "status", true, active_state},
    {"devices", std::nullopt, "", false, device_changed},
    {"musicSourceDevice", std::nullopt, "", false, music_source_changed},
    {"schedulableSourceSelections", PatchOperation::Add, "", true, schedulable_selection_added},
    {"destinationConfigs", std::nullopt, "", false, nullptr},
    {"sourceSelections", std::nullopt, "", false, nullptr},
};

// Null where nobody is to be told.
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

Task<Result<>> handle_site_change(RequestContext& context, FollowedSite& followed,
                                  const AudioSiteNotificationBody& body, std::string_view topic) {
  const auto parts = base::split(topic, '/');
  const auto handler = handler_for(body, topic, parts);
  if (!handler) co_return passed_on(handler);
  const auto tell = *handler ? (*handler)->tell : nullptr;
  // Most of what a batch comes back as ends here, before the site file is read.
  if (!tell && context.leader.is_current(followed.stamp)) co_return Result<>();

  auto change = Change::begin(context, followed);
  if (!change) co_return passed_on(change);
  auto site = read_site_in_step(*change);
  if (!site) co_return passed_on(site);
  if (tell) {
    Event event{context, change->rows, *site, body, parts[3], parts.size() > 4};
    if (const auto told = tell(event); !told) co_return told;
  }
  const auto record = audio_common::parse_uuid(parts[3]);
  if (body.op != PatchOperation::Remove || parts.size() > 4 || !record) co_return Result<>();
  co_return co_await forget_lost_sources(*change, std::move(*site), *record);
}

Task<Result<>> catch_up_with_site(RequestContext& context, FollowedSite& followed) {
  auto change = Change::begin(context, followed);
  if (!change) co_return passed_on(change);
  auto site = read_site_in_step(*change);
  if (!site) co_return passed_on(site);
  co_return co_await forget_lost_sources(*change, std::move(*site), std::nullopt);
}

}  // namespace zoa_edge_api::paging_source
