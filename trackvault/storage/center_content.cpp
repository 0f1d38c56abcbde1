// The center's content becomes the store's: all of it, or nothing.
#include "audio_common/logging.h"
#include "audio_common/time_limit.h"
#include "trackvault/storage/center_content_download.h"
#include "trackvault/storage/device_storage.h"
#include "trackvault/storage/reserved_folder.h"

namespace trackvault::storage {

namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "trackvault::center_content_download";

ApiError refusal(const UploadDirResult& result) {
  if (const auto* full = std::get_if<upload_dir::NotEnoughSpace>(&result)) {
    const bool is_internal = full->location == StorageLocation::Internal;
    return not_enough_storage_space_error(
        fmt::format("Not enough space available on {} storage.", is_internal ? "internal" : "external"),
        full->location);
  }
  if (const auto* failed = std::get_if<upload_dir::CreateFailed>(&result)) {
    return io_error(fmt::format("Technical issue: path: {}, message: {}.", failed->path, failed->error));
  }
  return storage_not_available_error(
      "External storage is unavailable and trackvault is configured to use external storage.",
      StorageLocation::External);
}

// A size may be any number that fits into the message.
std::uint64_t total_size(const CenterContent& content) {
  std::uint64_t total = 0;
  for (const auto& [id, track] : content.tracks) {
    if (__builtin_add_overflow(total, track.size_bytes.value_or(0), &total)) return UINT64_MAX;
  }
  return total;
}

std::unexpected<ApiError> give_up() { return log_and_fail("The client has left. Giving up the center content."); }

}  // namespace

Task<Result<void>> DeviceStorage::sync_center_content(CenterContent content, http::Caller& caller) {
  if (!store_.center_rpc_client()) co_return log_and_fail("Center RPC client has not been created yet.");
  const auto tag = check_center_content(content);
  if (!tag) co_return std::unexpected(tag.error());

  const std::uint64_t bytes = total_size(content);
  const UploadDirResult upload = prepare_upload(bytes);
  const auto* ready = std::get_if<upload_dir::Ready>(&upload);
  if (!ready) co_return std::unexpected(refusal(upload));
  ReservedFolder folder(*this, ready->path, bytes);
  if (const auto error = co_await folder.create()) {
    co_return std::unexpected(io_error(fmt::format("Failed to create directory {}{}", folder.path(), error.message())));
  }

  auto ended = co_await audio_common::before(caller.left(), download_missing(content, *tag, folder.path()));
  if (!ended) co_return give_up();
  if (!*ended) co_return std::unexpected(ended->error());
  NewFiles& files = **ended;
  {
    const auto lock = co_await files_.lock();
    co_await store_files(files, Original::taken);
    const auto applied = caller.has_left() ? give_up() : apply(content, files);
    if (!applied) {
      for (const NewFile& file : files) {
        if (!file.error) delete_later(*file.track.signature);
      }
      co_return applied;
    }
  }
  const auto saved = co_await save_database();
  if (!saved) take_back(content, files);
  co_return saved;
}

// A track that the store has at first may go with another library while the rest is fetched: a schedule that is
// replaced shares most of its tracks with the new one.
Task<Result<DeviceStorage::NewFiles>> DeviceStorage::download_missing(const CenterContent& content, std::string tag,
                                                                      std::string folder) {
  NewFiles files;
  std::set<TrackId> fetched;
  for (;;) {
    std::map<TrackId, Track> missing;
    for (const auto& [id, track] : content.tracks) {
      if (!store_.db().database.track(id) && fetched.insert(id).second) missing.emplace(id, track);
    }
    if (missing.empty()) co_return files;
    if (!store_.db().database.allow_api_calls_over_external_mqtt()) {
      log::warn(log_target, "The center's answers won't arrive: allow_api_calls_over_external_mqtt is set to false.");
    }
    auto downloaded = co_await download_tracks(store_, std::move(missing), tag, folder, clock_);
    if (!downloaded) co_return std::unexpected(downloaded.error());
    for (DownloadedTrack& track : *downloaded) {
      files.push_back({.path = std::move(track.path), .track = std::move(track.track), .id = track.id});
    }
  }
}

// In one step, and all of it or nothing.
Result<void> DeviceStorage::apply(const CenterContent& content, NewFiles& downloaded) {
  auto& database = store_.db().database;
  auto copy = database.in_memory_copy();
  Changes changes;
  std::vector<TrackId> ids;
  const auto note = [&changes](Changes more) { std::ranges::move(more, std::back_inserter(changes)); };

  for (NewFile& file : downloaded) {
    if (file.error) return std::unexpected(io_error("Failed to add track: " + file.error.message()));
    file.new_tags = file.track.tags;
    if (const auto known = copy.track(*file.id)) file.new_tags.remove(known->tags);
    note(copy.add_track(file.id, file.track).changes);
    ids.push_back(*file.id);
  }
  for (const bool is_library : {true, false}) {
    for (const auto& [id, tracklist] : content.tracklists) {
      if (tracklist.library != is_library) continue;
      auto created = copy.create_tracklist(id, tracklist, subsystems::database::Rows::trusted);
      if (!created) return std::unexpected(created.error());
      note(std::move(*created));
    }
  }
  for (const auto& [id, action] : content.trigger_actions) {
    auto created = copy.create_trigger_action(id, action);
    if (!created) return std::unexpected(created.error());
    note(std::move(*created));
  }
  database.take_over(std::move(copy));
  tracks_came(ids, std::move(changes));
  return {};
}

void DeviceStorage::take_back(const CenterContent& content, const NewFiles& downloaded) {
  auto& database = store_.db().database;
  Changes changes;
  const auto note = [&changes](Changes more) { std::ranges::move(more, std::back_inserter(changes)); };
  for (const auto& [id, action] : content.trigger_actions) note(database.delete_trigger_actions(id));
  for (const auto& [id, tracklist] : content.tracklists) {
    auto deletion = database.delete_tracklist(id);
    note(std::move(deletion.changes));
    note(remove_tracks(deletion.tracks));
  }
  note(take_back(downloaded));  // those that have other tags than their library's
  store_.content_changed(std::move(changes));
}

}  // namespace trackvault::storage
