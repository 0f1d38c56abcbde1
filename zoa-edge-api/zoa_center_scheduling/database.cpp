#include "zoa-edge-api/zoa_center_scheduling/database.h"

#include <algorithm>

#include "audio_common/logging.h"
#include "base/files.h"

namespace zoa_edge_api::zoa_center_scheduling {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_center_scheduling::database";
constexpr std::size_t largest_usual_file = 1 << 20;

}  // namespace

std::expected<Db, std::string> Database::open(const std::string& path) {
  const auto content = base::read_file(path);
  if (!content && content.error() == std::errc::no_such_file_or_directory) return Db();
  if (!content) return std::unexpected(content.error().message());
  auto db = json::read<Db>(*content);
  if (!db) return std::unexpected(db.error().message());
  return std::move(*db);
}

Database::Database(const audio_common::asio::any_io_executor& executor, std::string path, Db db)
    : path_(std::move(path)), db_(std::move(db)), writing_(executor) {
  for (auto& [id, entry] : db_.schedules) entry.handle = std::make_shared<ScheduleHandle>(executor);
}

const ScheduleEntry* Database::get_state(const Uuid& id) const {
  const auto entry = db_.schedules.find(id);
  return entry == db_.schedules.end() ? nullptr : &entry->second;
}

std::map<Uuid, ScheduleState> Database::get_states() const {
  std::map<Uuid, ScheduleState> states;
  for (const auto& [id, entry] : db_.schedules) states.emplace_hint(states.end(), id, entry.state);
  return states;
}

bool Database::holds_library(const TracklistId& library) const {
  return std::ranges::any_of(db_.schedules, [&library](const auto& stored) {
    return stored.second.schedule && stored.second.schedule->library == library;
  });
}

Database::Change Database::insert(const Uuid& id, std::shared_ptr<ScheduleHandle> handle) {
  if (get_state(id)) return std::unexpected(fmt::format("ScheduleId {} already exists", text(id)));
  db_.schedules[id] = {.state = Downloading(), .handle = std::move(handle)};
  return save();
}

Database::Change Database::set_schedule_data(const Uuid& id, ScheduleData data) {
  const ScheduleEntry* entry = get_state(id);
  if (!entry) return std::unexpected(fmt::format("ScheduleId {} does not exist.", text(id)));
  if (entry->schedule) return std::unexpected(fmt::format("ScheduleId {} already has schedule data.", text(id)));
  db_.schedules[id].schedule = std::move(data);
  return save();
}

Database::Change Database::set_state(const Uuid& id, ScheduleState state) {
  if (!get_state(id)) return std::unexpected("Invalid schedule id: " + text(id));
  db_.schedules[id].state = state;
  return save();
}

SaveCompletion Database::remove(const Uuid& id) {
  db_.schedules.erase(id);
  return save();
}

Task<std::map<Uuid, std::optional<ScheduleData>>> Database::mark_incomplete_as_deleting() {
  std::map<Uuid, std::optional<ScheduleData>> incomplete;
  for (auto& [id, entry] : db_.schedules) {
    if (entry.state.is_done()) continue;
    entry.state = Deleting();
    incomplete.emplace(id, entry.schedule);
  }
  co_await save();  // after a failure they are incomplete on disk all the same
  co_return incomplete;
}

SaveCompletion Database::save() { return write_file(++saves_requested_); }

Task<Result<>> Database::write_file(std::uint64_t request) {
  const auto turn = co_await writing_.lock();
  if (saves_written_ >= request) co_return Result<>();

  const std::uint64_t served = saves_requested_;
  const std::string content = json::compact(db_);
  if (content.size() > largest_usual_file) {
    log::warn(log_target, "AtomicStorage::write writing file larger than 1 Mb. Potential data accumulation detected.");
  }
  const auto write = [&] { return base::replace_file(path_, content); };
  const auto written = co_await audio_common::blocking(write);
  if (!written) {
    std::string message = "Failed to wite database to disk. " + written.error().message();
    log::error(log_target, "{}", message);
    co_return fail(Kind::InternalError, std::move(message));
  }
  saves_written_ = served;
  co_return Result<>();
}

}  // namespace zoa_edge_api::zoa_center_scheduling
