#include "zoa-edge-api/zoa_center_scheduling/layer3_api_ads_announcements_scheduling.h"

#include <fmt/format.h>

#include "zoa-edge-api/zoa_center_scheduling/creation.h"
#include "zoa-edge-api/zoa_center_scheduling/deletion.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

using Answer = Result<json::Raw>;

struct ScheduleStates {
  std::map<Uuid, ScheduleState> states;
};
constexpr auto describe(json::As<ScheduleStates>) {
  return json::record("ScheduleStates", json::open, json::member("scheduleStates", &ScheduleStates::states));
}

Result<Uuid> parse_schedule_id(std::string_view id) {
  if (const auto uuid = audio_common::parse_uuid(id)) return *uuid;
  return fail(Kind::MalformedUuid, fmt::format("The id: {} is malformed and cannot be parsed as uuid.", id));
}

Task<Answer> null_after(Task<Result<>> work) {
  auto done = co_await std::move(work);
  if (!done) co_return std::unexpected(std::move(done.error()));
  co_return json::Raw();
}

Task<Answer> carry_out(Context& context, const CreateCenterSchedule& method) {
  return null_after(create_center_schedule(context, method.id, method.url));
}

Task<Answer> carry_out(Context& context, const EnableCenterSchedule& method) {
  const auto id = parse_schedule_id(method.id);
  if (!id) co_return std::unexpected(id.error());
  const ScheduleEntry* entry = context.database.get_state(*id);
  if (!entry) co_return fail(Kind::ExistingIdRequired, fmt::format("No center schedule with id {} exists.", method.id));
  if (!entry->state.is_done()) {
    co_return fail(Kind::BadState, fmt::format("Center schedule with id {} is not in state done.", method.id));
  }
  co_return co_await null_after(context.cuecaster.enable_schedule(*id));
}

Task<Answer> carry_out(Context& context, const DeleteCenterSchedule& method) {
  const auto id = parse_schedule_id(method.id);
  if (!id) co_return std::unexpected(id.error());
  co_return co_await null_after(delete_center_schedule(context, *id));
}

Task<Answer> carry_out(Context& context, const GetCenterScheduleStates&) {
  co_return json::Raw{json::compact(ScheduleStates{context.database.get_states()})};
}

}  // namespace

Task<> handle_request(Context& context, ReplyContext reply, DezuServerMethod method) {
  send(reply, center_rpc::Ack{*reply.context});
  Answer answer = co_await std::visit([&context](const auto& one) { return carry_out(context, one); }, method);
  if (!answer) co_return send(reply, answer.error());
  send(reply, center_rpc::OkResponse{*reply.context, std::move(*answer)});
}

}  // namespace zoa_edge_api::zoa_center_scheduling
