#include "zoa-edge-api/zoa_center_scheduling/deletion.h"

#include "audio_common/logging.h"
#include "http/retry.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_center_scheduling::deletion";
constexpr std::chrono::seconds longest_wait(8);  // for a service that crashed

Task<Result<>> uninstall(Context& context, const Uuid& id, const ScheduleData& data) {
  Result<> removed = co_await context.cuecaster.delete_schedule(id);
  if (!removed) co_return removed;
  removed = co_await context.trackvault.remove_trigger_actions(data.trigger_actions);
  if (!removed) co_return removed;
  co_return co_await context.trackvault.remove_tracklist(data.library);
}

// Whether nothing of it is left.
Task<bool> uninstall_what_can_be(Context& context, const Uuid& id, const std::optional<ScheduleData>& data) {
  bool is_gone = true;
  const auto note = [&is_gone](const Result<>& removed, std::string_view what) {
    if (removed) return;
    log::error(log_target, "Failed to delete {}. Error: {}", what, text(removed.error()));
    is_gone = false;
  };
  const auto schedule = co_await context.cuecaster.delete_schedule(id);
  note(schedule, fmt::format("schedule with id {} from scheduler", text(id)));
  if (!data) co_return is_gone;
  const auto actions = co_await context.trackvault.remove_trigger_actions(data->trigger_actions);
  note(actions, fmt::format("trigger actions for schedule {}", text(id)));
  const auto library = co_await context.trackvault.remove_tracklist(data->library);
  note(library, fmt::format("tracklist {} for schedule {}", text(data->library), text(id)));
  co_return is_gone;
}

}  // namespace

Task<Result<>> delete_center_schedule(Context& context, Uuid id) {
  Database& database = context.database;
  if (!database.get_state(id)) co_return Result<>();
  const std::shared_ptr<ScheduleHandle> handle = database.get_state(id)->handle;
  const auto is_gone = [&] { return !database.get_state(id) || database.get_state(id)->handle != handle; };

  handle->abort();
  const auto turn = co_await handle->turn();
  if (is_gone()) co_return Result<>();
  auto marking = database.set_state(id, Deleting());
  const auto marked = co_await std::move(*marking);
  co_await handle->creation_ended();
  if (is_gone()) co_return Result<>();
  if (!marked) co_return marked;

  // Only now: the creation may have recorded it in its last moment.
  if (const std::optional<ScheduleData> data = database.get_state(id)->schedule) {
    // All of it again: what a service has removed may be back after its crash.
    http::RetryLadder ladder(context.clock, longest_wait);
    for (;;) {
      const auto removed = co_await uninstall(context, id, *data);
      if (removed) break;
      if (!removed.error().is_unanswered) co_return removed;
      const bool may_try_again = co_await ladder.wait();
      if (!may_try_again) co_return removed;
    }
  }
  co_return co_await database.remove(id);
}

Task<> delete_incomplete_schedules(Context& context) {
  const auto incomplete = co_await context.database.mark_incomplete_as_deleting();
  if (!incomplete.empty()) log::info(log_target, "Deleting incomplete schedules before starting.");
  for (const auto& [id, data] : incomplete) {
    const bool is_gone = co_await uninstall_what_can_be(context, id, data);
    if (is_gone) co_await context.database.remove(id);
  }
}

}  // namespace zoa_edge_api::zoa_center_scheduling
