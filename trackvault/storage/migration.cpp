// The move of all files from the device to the memory card.
#include <filesystem>

#include "audio_common/logging.h"
#include "trackvault/storage/device_storage.h"
#include "trackvault/storage/settings.h"
#include "trackvault/storage/storage_root.h"
#include "trackvault/storage/track_info.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using audio_common::blocking;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault::storage";

// The file has the same path below both roots. False when it went away meanwhile.
std::expected<bool, std::error_code> copy_between(const std::string& from, const std::string& to,
                                                  const std::string& file) {
  for (auto slash = file.find('/'); slash != file.npos; slash = file.find('/', slash + 1)) {
    const std::string folder = to + "/" + file.substr(0, slash);
    if (const auto error = make_folder(folder)) return std::unexpected(error);
  }
  const auto error = copy_file(from + "/" + file, to + "/" + file);
  if (!error) return true;
  std::error_code ignored;
  if (fs::symlink_status(from + "/" + file, ignored).type() == fs::file_type::not_found) return false;
  return std::unexpected(error);
}

// All track files, and what can be had of those that still wait to become tracks.
std::expected<std::vector<std::string>, std::string> files_to_move(const std::string& root) {
  const auto tracks = files_below(root, {"tracks"});
  if (!tracks) return std::unexpected(tracks.error());
  std::vector<std::string> files(tracks->begin(), tracks->end());
  for (const std::string& path : find_preload_files(root)) files.push_back(path.substr(root.size() + 1));
  return files;
}

std::error_code sync_folders(const std::string& root, const std::set<std::string>& files) {
  std::set<fs::path> folders;
  for (const std::string& file : files) {
    for (fs::path folder = fs::path(file).parent_path(); !folder.empty(); folder = folder.parent_path()) {
      if (!folders.insert(folder).second) break;
    }
  }
  for (const fs::path& folder : folders) {
    if (const auto error = sync_folder(root / folder)) return error;
  }
  return sync_folder(root);
}

}  // namespace

Task<Result<void>> DeviceStorage::migrate_to_external() {
  if (location_ == StorageLocation::External) co_return std::unexpected(already_external_error());
  if (!card_dir_ || is_deleted_) {
    co_return std::unexpected(storage_not_available_error(
        "can not migrate files since there is no external storage present in the device.", StorageLocation::External));
  }
  if (migration_) {
    co_return std::unexpected(ApiError{audio_common::ApiErrorKind::InvalidState,
                                       "InvalidState",
                                       "The files are already being migrated to the external storage.",
                                       {}});
  }
  const auto outcome = migration_ = std::make_shared<std::optional<Result<void>>>();
  work_came_.notify_all();
  while (!*outcome) co_await migration_ended_.wait();
  co_return **outcome;
}

// A task of its own: the copying may take hours, and goes on when the client has left.
Task<> DeviceStorage::carry_out_migrations() {
  for (;;) {
    while (!migration_) co_await work_came_.wait();
    auto migrated = co_await migrate();
    copied_.clear();
    *migration_ = std::move(migrated);
    migration_.reset();
    migration_ended_.notify_all();
  }
}

Task<Result<void>> DeviceStorage::migrate() {
  if (!card_dir_) co_return std::unexpected(io_error("could not copy files to external storage, it is gone."));
  const std::string card = *card_dir_;
  const auto copied = co_await copy_to_card(card);
  if (!copied) {
    co_return std::unexpected(io_error("could not copy files to external storage, error message: " + copied.error()));
  }
  publish_location();
  if (!card_dir_) on_card_absent();  // pulled in the last moment
  index_wanted_ = true;
  work_came_.notify_all();
  co_await remove_copied_files(card);
  co_return Result<void>();
}

// Most of it while the store goes on, then under the lock what came meanwhile, and the switch: by then every file that
// the device holds is in `copied_`. Only when all of it is on the card, and the decision on disk, may an original go.
Task<std::expected<void, std::string>> DeviceStorage::copy_to_card(const std::string& card) {
  using Copied = std::expected<void, std::string>;
  const std::string& internal = paths_.internal_dir;
  // Another card at the same place doesn't have what was copied so far.
  const auto is_gone = [this, pulled = cards_pulled_] { return cards_pulled_ != pulled || is_deleted_; };
  const std::unexpected<std::string> gone("the card is gone");
  std::set<std::string> left_behind;
  const auto copy_rest = [&](bool is_switching) -> Task<Copied> {
    const auto files = co_await blocking([&] { return files_to_move(internal); });
    if (!files) co_return std::unexpected(files.error());
    for (const std::string& file : *files) {
      if (copied_.contains(file) || left_behind.contains(file)) continue;
      audio_common::Mutex::Guard lock;
      if (!is_switching) lock = co_await files_.lock();
      if (is_gone()) co_return gone;
      const auto is_copied = co_await blocking([&] { return copy_between(internal, card, file); });
      if (is_copied) {
        if (*is_copied) copied_.insert(file);
        continue;
      }
      const std::string error = fmt::format("{}: {}", file, is_copied.error().message());
      if (file.starts_with("tracks/")) co_return std::unexpected(error);
      log::warn(log_target, "Not moved to external storage: {}", error);
      left_behind.insert(file);
    }
    co_return Copied();
  };
  if (const auto copied = co_await copy_rest(false); !copied) co_return copied;

  const auto lock = co_await files_.lock();
  if (const auto copied = co_await copy_rest(true); !copied) co_return copied;
  if (is_gone()) co_return gone;
  const auto error = co_await blocking([&] {
    if (const auto error = sync_folders(card, copied_)) return error;
    const auto written = write_settings_file(paths_.settings, StorageLocation::External);
    return written ? std::error_code() : written.error();
  });
  if (error) co_return std::unexpected(error.message());
  location_ = StorageLocation::External;
  co_return Copied();
}

// Of the internal storage only what the store made: its track files, where the card has them or nobody needs them.
// What is left after a power cut goes when the card comes the next time.
Task<> DeviceStorage::remove_copied_files(const std::string& card) {
  if (store_.db().has_set_aside_file()) co_return;
  const auto lock = co_await files_.lock();
  auto removing = blocking([this, &card, names = store_.db().database.track_file_names()] {
    const std::string& internal = paths_.internal_dir;
    const auto files = files_below(internal, {"tracks"});
    std::string error = files ? "" : files.error();
    for (const std::string& file : files.value_or(std::set<std::string>())) {
      std::string name = file.substr(std::string_view("tracks/").size());
      std::erase(name, '/');
      if (!is_stored_file_name(name)) continue;
      std::error_code no_size, no_other_size, not_removed;
      const bool is_copied =
          fs::file_size(internal + "/" + file, no_size) == fs::file_size(card + "/" + file, no_other_size) &&
          !no_size && !no_other_size;
      if (is_copied || !names.contains(name)) fs::remove(internal + "/" + file, not_removed);
      if (not_removed) error = fmt::format("{}: {}", file, not_removed.message());
    }
    remove_empty_folders(internal);
    return error;
  });
  const std::string error = co_await std::move(removing);
  if (!error.empty()) {
    log::warn(log_target, "Unable to delete files on internal storage after successful copy. Space may be wasted. {}",
              error);
  }
}

}  // namespace trackvault::storage
