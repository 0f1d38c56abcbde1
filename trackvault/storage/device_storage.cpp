#include "trackvault/storage/device_storage.h"

#include <algorithm>
#include <filesystem>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "trackvault/storage/settings.h"
#include "trackvault/storage/storage_root.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using audio_common::blocking;

constexpr std::string_view log_target = "trackvault::trackvault::storage";

std::unique_ptr<TrackStorage> make_track_storage(const audio_common::asio::any_io_executor& executor,
                                                 StoreAccess& store, std::string internal_dir,
                                                 audio_common::Clock& clock) {
  return std::make_unique<DeviceStorage>(executor, store, DevicePaths{.internal_dir = std::move(internal_dir)}, clock);
}

DeviceStorage::DeviceStorage(const audio_common::asio::any_io_executor& executor, StoreAccess& store, DevicePaths paths,
                             audio_common::Clock& clock)
    : store_(store),
      paths_(std::move(paths)),
      clock_(clock),
      migration_ended_(executor),
      files_(executor),
      card_(executor,
            {.on_present = [this](std::string path) { return on_card_present(std::move(path)); },
             .on_absent = [this] { on_card_absent(); }},
            clock),
      work_came_(executor) {}

Task<> DeviceStorage::open() {
  // Until the files have been looked at.
  for (const auto& [id, track] : store_.db().database.tracks()) {
    track_states_.emplace_hint(track_states_.end(), id, TrackStatus{.available = false});
  }
  location_ = co_await blocking([this] { return read_settings_file(paths_.settings); });
  if (location_ == StorageLocation::Undecided) {
    // Nothing is stored before the decision: where there are files, the settings were lost, not the music.
    auto looking = blocking([this, names = store_.db().database.track_file_names()] {
      return std::ranges::any_of(names, [this](const auto& name) { return has_track_file(paths_.internal_dir, name); });
    });
    if (co_await std::move(looking)) location_ = StorageLocation::Internal;
  }
  if (location_ != StorageLocation::Internal) co_return;
  co_await clean_up(paths_.internal_dir);
  index_wanted_ = true;
}

Task<> DeviceStorage::run() {
  std::vector<Task<>> activities;
  activities.push_back(card_.run());
  activities.push_back(index_files());
  activities.push_back(delete_unneeded_files());
  activities.push_back(carry_out_migrations());
  activities.push_back(write_status_file());
  co_await audio_common::race(std::move(activities));
}

Task<> DeviceStorage::clean_up(const std::string& root) {
  if (store_.db().has_set_aside_file()) {
    log::warn(log_target, "Not cleaning {}: an unreadable database is set aside, and its tracks are unknown.", root);
    co_return;
  }
  auto cleaning =
      blocking([&, names = store_.db().database.track_file_names()] { return remove_undesired_files(root, names); });
  const auto error = co_await std::move(cleaning);
  if (error) {
    log::warn(log_target, "Cleaning SD card failed with error: {}, file_path: {}", error.message(), root);
  }
}

std::optional<std::string> DeviceStorage::current_root() const {
  if (is_deleted_ || location_ == StorageLocation::Undecided) return std::nullopt;
  return location_ == StorageLocation::Internal ? paths_.internal_dir : card_dir_;
}

std::expected<std::string, TrackFileError> DeviceStorage::existing_track_file_path(std::string_view signature) const {
  const auto root = current_root();
  if (!root) return std::unexpected(TrackFileError::StorageUnavailableAtTheMoment);
  if (!has_track_file(*root, signature)) {
    return std::unexpected(TrackFileError::StorageAvailableButFileDoesNotExist);
  }
  return track_file_path(*root, signature);
}

void DeviceStorage::publish_location() {
  store_.publish_changes(
      {merge_at_root(json::Object{{"device", json::Object{{"storageLocation", json::value(location_)}}}})});
}

UploadDirResult DeviceStorage::prepare_upload(std::uint64_t bytes) {
  if (location_ == StorageLocation::Undecided && !is_deleted_) {
    location_ = StorageLocation::Internal;
    (void)write_settings_file(paths_.settings, location_);  // once in the device's life
    publish_location();
  }
  const auto root = current_root();
  if (!root) return upload_dir::NoStorage();

  const std::string folder = *root + "/upload";
  std::error_code error;
  // A card's root is the storage service's: where it is missing, so is the card, and what is written is soon hidden.
  if (location_ == StorageLocation::Internal) fs::create_directories(*root, error);
  if (!error) error = make_folder(folder);
  if (error) {
    log::warn(log_target, "Could not create upload directory, path: {}", folder);
    return upload_dir::CreateFailed{folder, error.message()};
  }
  const auto free = free_space(folder, store_.db().file_path());
  if (!free) log::error(log_target, "Could not get free space: {}", free.error().message());
  const std::uint64_t available = free.value_or(0);
  if (available < reserved_bytes_ || available - reserved_bytes_ < bytes) {
    return upload_dir::NotEnoughSpace{location_};
  }
  reserved_bytes_ += bytes;
  return upload_dir::Ready{folder};
}

void DeviceStorage::release_reserved_space(std::uint64_t bytes) { reserved_bytes_ -= std::min(bytes, reserved_bytes_); }

Task<> DeviceStorage::on_card_present(std::string path) {
  if (is_deleted_) co_return;
  log::info(log_target, "External storage present.");
  const bool is_first = location_ == StorageLocation::Undecided;
  if (is_first) location_ = StorageLocation::External;

  // Said again of a card in use, it must not cost the uploads that are under way.
  if (card_dir_ != path) {
    co_await blocking([&] {
      if (is_first) (void)write_settings_file(paths_.settings, StorageLocation::External);
      let_group_write(path + "/tracks");
    });
    const auto lock = co_await files_.lock();
    if (location_ == StorageLocation::External) {
      co_await clean_up(path);
    }
    card_dir_ = path;
  }
  if (is_first) publish_location();
  const bool is_in_use = location_ == StorageLocation::External;
  if (is_in_use) {
    index_wanted_ = true;
    work_came_.notify_all();
  }
  store_.restart_scheduled_states();
  if (!is_in_use) co_return;
  co_await remove_copied_files(path);  // what a migration left behind
}

void DeviceStorage::on_card_absent() {
  card_dir_.reset();
  ++cards_pulled_;
  if (location_ != StorageLocation::External) return;
  store_.skip_stored_tracks();
  const auto change = store_.db().database.set_all_tracks_unavailable(track_states_);
  write_status();
  store_.publish_changes({change});
}

Task<> DeviceStorage::delete_files() {
  is_deleted_ = true;
  const auto lock = co_await files_.lock();
  auto removing = blocking([this, card = card_dir_] {
    std::error_code ignored;
    fs::remove(paths_.settings, ignored);
    remove_everything(paths_.internal_dir);
    if (card) remove_everything(*card);
  });
  co_await std::move(removing);
}

}  // namespace trackvault::storage
