#include "zoa-edge-api/resource_impls/paging_source/paging_source_resource.h"

#include "audio_common/logging.h"
#include "zoa-edge-api/resource_impls/paging_source/creation.h"
#include "zoa-edge-api/resource_impls/paging_source/defaults.h"
#include "zoa-edge-api/resource_impls/paging_source/deletion.h"
#include "zoa-edge-api/resource_impls/paging_source/handle_events.h"
#include "zoa-edge-api/resource_impls/paging_source/instances.h"
#include "zoa-edge-api/resource_impls/paging_source/rollback.h"
#include "zoa-edge-api/resource_impls/paging_source/sip_details.h"
#include "zoa-edge-api/resource_impls/paging_source/update.h"

namespace zoa_edge_api::paging_source {

namespace {

struct IdMessage {
  Uuid id;
  std::string message;
};
constexpr auto describe(json::As<IdMessage>) {
  return json::record("IdMessage", json::open, json::member("id", &IdMessage::id),
                      json::member("message", &IdMessage::message));
}

Task<Outcome> as_outcome(Task<Result<>> task) {
  const auto result = co_await std::move(task);
  if (!result) co_return passed_on(result);
  co_return Outcome();
}

}  // namespace

template <class Payload, class Flow>
Task<Reply> PagingSourceResource::change_with(RequestContext& context, const RequestBody& body, Flow flow) {
  const auto payload = parse_body<Payload>(body);
  if (!payload) co_return passed_on(payload);
  auto change = Change::begin(context, followed_);
  if (!change) co_return passed_on(change);
  const auto changed = co_await flow(*change, *payload);
  co_return reply(changed);
}

Task<Reply> PagingSourceResource::get_instance(RequestContext& context, Uuid id) {
  const auto row = get(context.db, id);
  if (!row) co_return passed_on(row);
  auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  auto building = build_instance_by_id(context.leader, *site, *row, false);
  *site = AudioSite({});  // a device that hangs must not keep a copy of it alive for each client that waits
  const auto instance = co_await std::move(building);
  co_return reply(instance);
}

Task<Reply> PagingSourceResource::get_collection(RequestContext& context) {
  const auto site = context.leader.read_audio_site_data();
  if (!site) co_return passed_on(site);
  const auto rows = get_all(context.db);
  if (!rows) co_return passed_on(rows);
  co_return reply(build_collection(*site, *rows, context.db));
}

Task<Reply> PagingSourceResource::create(RequestContext& context, const RequestBody& body) {
  return change_with<PagingSourceCreateProperties>(context, body, [&body](Change& change, const auto& payload) {
    return create_paging_source(change, audio_common::random_uuid(), payload, body.minimal_response, std::nullopt);
  });
}

Task<Reply> PagingSourceResource::replace(RequestContext& context, Uuid id, const RequestBody& body) {
  return change_with<PagingSourceCreateProperties>(
      context, body, [id](Change& change, const auto& payload) { return replace_paging_source(change, id, payload); });
}

Task<Reply> PagingSourceResource::update(RequestContext& context, Uuid id, const RequestBody& body) {
  return change_with<PagingSourceUpdateProperties>(context, body, [id, &body](Change& change, const auto& payload) {
    return update_instance(change, id, payload, body.minimal_response);
  });
}

Task<Reply> PagingSourceResource::update_collection(RequestContext& context, const RequestBody& body) {
  return change_with<PagingSourceCollectionData>(context, body, update_defaults);
}

Task<Reply> PagingSourceResource::remove(RequestContext& context, Uuid id) {
  auto change = Change::begin(context, followed_);
  if (!change) co_return passed_on(change);
  const auto deleted = co_await delete_paging_source(*change, id);
  if (!deleted) co_return passed_on(deleted);
  co_return json::pretty(IdMessage{id, "Paging source deleted"});
}

bool PagingSourceResource::follows(std::string_view collection) const { return follows_collection(collection); }

Task<Outcome> PagingSourceResource::handle_event(RequestContext& context, const AudioSiteNotificationBody& change,
                                                 std::string_view topic) {
  return as_outcome(handle_site_change(context, followed_, change, topic));
}

Task<Outcome> PagingSourceResource::catch_up(RequestContext& context) {
  return as_outcome(catch_up_with_site(context, followed_));
}

Task<Outcome> PagingSourceResource::cleanup(RequestContext& context) {
  const auto rows = get_all(context.db);
  if (!rows) co_return passed_on(rows);
  for (const Row& row : *rows) co_await clean_device(context, row);
  audio_common::log::info(log_target, "Paging source cleanup complete.");
  co_return Outcome();
}

Task<Result<>> PagingSourceResource::rollback_step(RequestContext& context, std::string_view step) {
  const auto checkpoint = json::read<RollbackParameters>(step);
  if (checkpoint) co_return co_await execute_rollback_step(context, *checkpoint);
  // The reader's text may quote a password.
  audio_common::log::error(log_target, "Dropping a checkpoint that does not read, from column {} on.",
                           checkpoint.error().column);
  co_return Result<>();
}

}  // namespace zoa_edge_api::paging_source
