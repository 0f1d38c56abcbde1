// How files become tracks, and what happens to the files of tracks that are gone.
#include <filesystem>

#include "audio_common/logging.h"
#include "base/files.h"
#include "trackvault/storage/device_storage.h"
#include "trackvault/storage/storage_root.h"
#include "trackvault/storage/track_info.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
namespace log = audio_common::log;
using audio_common::blocking;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault::monitor";
constexpr std::size_t files_at_once = 50;  // each time the whole database is written

}  // namespace

Task<> DeviceStorage::store_files(NewFiles& files, Original original) {
  const auto root = current_root();
  co_await blocking([&] {
    for (NewFile& file : files) {
      if (!file.error && root) file.error = store_file(*root, file.path, file.track, original, store_.db().file_path());
    }
  });
  if (root && current_root() == root) co_return;
  for (NewFile& file : files) file.error = std::make_error_code(std::errc::no_such_device);
}

void DeviceStorage::add_to_database(NewFiles& files) {
  auto& database = store_.db().database;
  Changes changes;
  std::vector<TrackId> ids;
  for (NewFile& file : files) {
    if (file.error) continue;
    file.new_tags = file.track.tags;
    const auto same = database.track_with_signature(*file.track.signature);
    if (same) file.new_tags.remove(database.track(*same)->tags);
    auto added = database.add_track(file.id, std::move(file.track));
    file.id = added.id;
    file.track = *database.track(added.id);
    ids.push_back(added.id);
    std::ranges::move(added.changes, std::back_inserter(changes));
  }
  if (!ids.empty()) tracks_came(ids, std::move(changes));
}

Changes DeviceStorage::take_back(const NewFiles& files) {
  Changes changes;
  for (const NewFile& file : files) {
    if (file.error || file.new_tags.empty()) continue;
    auto removed = store_.db().database.remove_tags(file.new_tags, {*file.id});
    if (!removed) continue;  // gone already
    std::ranges::move(removed->changes, std::back_inserter(changes));
    std::ranges::move(remove_tracks(removed->tracks), std::back_inserter(changes));
  }
  return changes;
}

void DeviceStorage::tracks_came(const std::vector<TrackId>& ids, Changes changes) {
  changes.push_back(store_.db().database.set_tracks_available(ids, track_states_));
  write_status();
  store_.content_changed(std::move(changes));
}

Task<Result<std::vector<UploadedTrack>>> DeviceStorage::add_tracks(std::vector<UploadedFile> files) {
  NewFiles new_files = co_await blocking([&files] {
    NewFiles new_files;
    for (const UploadedFile& file : files) {
      auto track = read_track_info(file.path, file.tag);
      const std::error_code error = track ? std::error_code() : track.error();
      NewFile& added = new_files.emplace_back(
          NewFile{.path = file.path, .track = track ? std::move(*track) : Track{.tags = {file.tag}}, .error = error});
      added.track.filename = file.client_file_name;
    }
    return new_files;
  });
  {
    const auto lock = co_await files_.lock();
    co_await store_files(new_files, Original::taken);
    add_to_database(new_files);
  }
  // A crash must find the database naming what was confirmed, or the next start deletes it as unknown.
  const auto saved = co_await save_database();
  if (!saved) {
    store_.content_changed(take_back(new_files));
    co_return std::unexpected(saved.error());
  }

  std::vector<UploadedTrack> tracks;
  for (std::size_t i = 0; i < files.size(); ++i) {
    NewFile& file = new_files[i];
    // Another upload of the same file may have taken it back meanwhile.
    const auto stored = file.error ? nullptr : store_.db().database.track(*file.id);
    if (!file.error && !(stored && stored->tags.contains(files[i].tag))) {
      file.error = std::make_error_code(std::errc::operation_canceled);
    }
    if (file.error) log::warn(log_target, "Add track failed. {}", file.error.message());
    tracks.push_back({files[i].bytes, std::move(file.track), file.error ? std::nullopt : file.id});
  }
  co_return tracks;
}

// --- indexing

Task<> DeviceStorage::index_files() {
  for (;;) {
    while (!index_wanted_) co_await work_came_.wait();
    index_wanted_ = false;
    const auto root = current_root();
    if (!root) continue;
    co_await find_track_files(*root);

    const std::vector<std::string> paths = co_await blocking([&root] { return find_preload_files(*root); });
    for (std::size_t begin = 0; begin < paths.size(); begin += files_at_once) {
      const std::size_t end = std::min(begin + files_at_once, paths.size());
      auto taking = take_in({paths.begin() + begin, paths.begin() + end}, *root);
      if (!co_await std::move(taking)) break;
    }
  }
}

Task<> DeviceStorage::find_track_files(const std::string& root) {
  const unsigned cards_pulled = cards_pulled_;  // what was on one card isn't on the next
  const auto stored = co_await blocking([&root] { return stored_file_names(root); });
  std::vector<TrackId> found;
  for (const auto& [id, name] : store_.db().database.track_file_names_by_id()) {
    if (name && stored.contains(*name)) found.push_back(id);
  }
  if (found.empty()) co_return write_status();
  if (current_root() == root && cards_pulled_ == cards_pulled) tracks_came(found, {});
}

// False when the rest has to wait for the next indexing.
Task<bool> DeviceStorage::take_in(std::vector<std::string> paths, const std::string& root) {
  NewFiles files = co_await blocking([&paths] {
    NewFiles files;
    for (std::string& path : paths) {
      auto track = read_track_info(path);
      const std::error_code error = track ? std::error_code() : track.error();
      files.push_back({.path = std::move(path), .track = std::move(track).value_or(Track()), .error = error});
    }
    return files;
  });
  while (!files.empty()) {
    if (!co_await take_in_what_fits(files, root)) co_return false;
  }
  co_return true;
}

// Leaves those that may fit now. The originals stay until the database that names the stored files is on disk.
Task<bool> DeviceStorage::take_in_what_fits(NewFiles& files, const std::string& root) {
  {
    const auto lock = co_await files_.lock();
    if (current_root() != root) co_return false;
    co_await store_files(files, Original::kept);
    add_to_database(files);
  }
  const auto saved = co_await save_database();
  if (!saved) co_return false;

  co_await blocking([&files] {
    for (const NewFile& file : files) {
      std::error_code error;
      if (!file.error) fs::remove(file.path, error);
      if (error) log::warn(log_target, "Could not remove {}: {}", file.path, error.message());
    }
  });

  // Where files can't be linked they are copied, and each original that went has made room for another.
  const bool made_room = std::erase_if(files, [](const NewFile& file) { return !file.error; }) > 0;
  std::erase_if(files, [made_room](const NewFile& file) {
    if (made_room && file.error == std::errc::no_space_on_device) return false;
    log::warn(log_target, "Internally generated API call failed. {}: {}", file.path, file.error.message());
    return true;
  });
  for (NewFile& file : files) file.error.clear();
  co_return true;
}

// --- tracks that are gone

Changes DeviceStorage::remove_tracks(const std::vector<DeletedTrack>& tracks) {
  if (tracks.empty()) return {};
  std::vector<json::Object::Member> gone;
  for (const DeletedTrack& track : tracks) {
    track_states_.erase(track.id);
    gone.emplace_back(text(track.id.uuid), nullptr);
    if (track.signature) delete_later(*track.signature);
  }
  write_status();
  const json::Value patch = json::Object{{"tracks", json::Object::from_members(std::move(gone))}};
  return {merge_at_root(json::Object{{"state", patch}}), merge_at_root(json::Object{{"db", patch}})};
}

void DeviceStorage::delete_later(std::string signature) {
  unneeded_files_.insert_or_assign(std::move(signature), store_.db().database.revision());
  work_came_.notify_all();
}

Task<Result<void>> DeviceStorage::save_database() {
  FileDB& db = store_.db();
  const base::Snapshot wanted = db.database.revision();
  auto saved = co_await db.sync(wanted);
  if (!saved && (saved.error().value() == ENOSPC || saved.error().value() == EDQUOT)) {
    // A crash now finds tracks without their files; waiting would keep the disk full for good.
    co_await delete_files_unneeded_at(db.database.revision());
    saved = co_await db.sync(wanted);
  }
  if (saved) co_return Result<void>();
  log::error(log_target, "Failed to write database atomically: {}", saved.error().message());
  co_return std::unexpected(io_error(saved.error().message()));
}

Task<> DeviceStorage::delete_unneeded_files() {
  for (;;) {
    while (unneeded_files_.empty()) co_await work_came_.wait();
    const base::Snapshot revision = store_.db().database.revision();
    const auto saved = co_await save_database();
    const auto still_waits = [revision](const auto& file) { return file.second <= revision; };
    if (saved) {
      co_await delete_files_unneeded_at(revision);
    } else if (std::ranges::any_of(unneeded_files_, still_waits)) {
      co_await clock_.sleep(std::chrono::minutes(1));
    }
  }
}

Task<> DeviceStorage::delete_files_unneeded_at(base::Snapshot revision) {
  const auto lock = co_await files_.lock();
  std::vector<std::string> names;
  std::erase_if(unneeded_files_, [&](const auto& file) {
    if (file.second > revision) return false;
    // Others may have the same file, or have got it meanwhile.
    if (!store_.db().database.track_with_signature(file.first)) names.push_back(file.first);
    return true;
  });
  if (names.empty()) co_return;
  const auto root = current_root();
  if (!root) {
    log::warn(log_target, "Should remove track, but: StorageUnavailableAtTheMoment");  // it goes when the card comes
    co_return;
  }
  std::vector<std::string> roots{*root};
  if (migration_ && card_dir_) roots.push_back(*card_dir_);  // it may have them, too
  co_await blocking([&] {
    for (const std::string& root : roots) {
      for (const std::string& name : names) {
        std::error_code error;
        if (has_track_file(root, name)) fs::remove(track_file_path(root, name), error);
        if (error) log::warn(log_target, "Could not remove track file {}: {}", name, error.message());
      }
    }
  });
  for (const std::string& name : names) copied_.erase(track_file(name));
}

// --- for the server report

void DeviceStorage::write_status() {
  status_changed_ = true;
  work_came_.notify_all();
}

Task<> DeviceStorage::write_status_file() {
  for (;;) {
    while (!status_changed_) co_await work_came_.wait();
    status_changed_ = false;
    if (is_deleted_) continue;
    auto writing = blocking(
        [this, states = track_states_] { return base::replace_file(paths_.tracks_status, json::compact(states)); });
    const auto written = co_await std::move(writing);
    if (!written) {
      log::warn(log_target, "Failed to create file {}, error: {}", paths_.tracks_status, written.error().message());
    }
  }
}

}  // namespace trackvault::storage
