#include "zoa-edge-api/zoa_center_scheduling/creation.h"

#include "audio_common/logging.h"
#include "base/at_end.h"
#include "zoa-edge-api/zoa_center_scheduling/conversion.h"
#include "zoa-edge-api/zoa_center_scheduling/deletion.h"
#include "zoa-edge-api/zoa_center_scheduling/download.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

constexpr std::string_view log_target = "zoa_center_scheduling::creation";

std::unexpected<CenterSchedulingError> aborted() {
  return fail(Kind::DeletedBeforeDone, "Create schedule was aborted by delete schedule.");
}

// Of an entry that is sure to be there: a deletion waits for the creation's end.
Task<Result<>> saved(Database::Change change) {
  if (change) co_return co_await std::move(*change);
  co_return fail(Kind::InternalError,
                 "entered unreachable code, maybe schedule is gone but future wasn't aborted? Did schedule get dropped "
                 "between await points? " +
                     change.error());
}

Task<Result<Installation>> prepare(Context& context, const Uuid& id, const std::string& url) {
  const auto document = co_await download_center_schedule(context, url);
  if (!document) co_return std::unexpected(document.error());
  co_return convert(id, *document);
}

// What is recorded is removed after a failure, so it must be nobody else's: not another schedule's library, and not
// the user's music.
Task<Result<>> record(Context& context, const Uuid& id, ScheduleData data) {
  const auto is_in_store = co_await context.trackvault.has_tracklist(data.library);
  if (!is_in_store) co_return std::unexpected(is_in_store.error());
  if (*is_in_store || context.database.holds_library(data.library)) {
    co_return fail(Kind::IdAlreadyInUse,
                   fmt::format("The id: {}, is already in used by a resource of type: tracklists", text(data.library)));
  }
  co_return co_await saved(context.database.set_schedule_data(id, std::move(data)));
}

Task<Result<>> install(Context& context, const Uuid& id, const std::string& url, ScheduleHandle& handle) {
  co_await context.creations.send(id);
  const base::AtEnd leaving([&context] { context.creations.try_receive(); });

  auto installation = co_await prepare(context, id, url);
  if (!installation) co_return std::unexpected(std::move(installation.error()));

  const auto recorded = co_await record(context, id, std::move(installation->data));
  if (!recorded) co_return recorded;

  const auto posted = co_await context.trackvault.post_content(std::move(installation->content));
  if (!posted) co_return posted;

  // The scheduler finishes what it has begun, and a deletion must not get there before it.
  if (!handle.go_on_regardless()) co_return aborted();
  const auto put = co_await context.cuecaster.put_schedule(id, std::move(installation->schedule));
  if (!put) co_return put;
  if (handle.is_aborted()) co_return aborted();

  co_return co_await saved(context.database.set_state(id, Done()));
}

}  // namespace

Task<Result<>> create_center_schedule(Context& context, Uuid id, std::string url) {
  const auto handle = std::make_shared<ScheduleHandle>(co_await audio_common::asio::this_coro::executor);
  auto insertion = context.database.insert(id, handle);
  if (!insertion) co_return fail(Kind::IdAlreadyInUse, std::move(insertion.error()));
  const auto inserted = co_await std::move(*insertion);
  if (!inserted) {
    co_await context.database.remove(id);  // so that the center can send it again
    co_return inserted;
  }

  const auto installed = co_await handle->run(install(context, id, url, *handle));
  if (installed && *installed) co_return Result<>();
  if (handle->is_aborted()) co_return aborted();  // the deletion does the rest

  const auto deleted = co_await delete_center_schedule(context, id);
  if (!deleted) audio_common::log::error(log_target, "Failed to delete content from TK: {}", text(deleted.error()));
  co_return *installed;
}

}  // namespace zoa_edge_api::zoa_center_scheduling
