// A device's storage with a real database and real files, and a store that writes down what it is told.
#pragma once

#include <sys/stat.h>

#include "audio_common/tests/manual_clock.h"
#include "audio_common/tests/support.h"
#include "trackvault/storage/device_storage.h"
#include "trackvault/storage/storage_root.h"

namespace trackvault::storage {

namespace fs = std::filesystem;
using audio_common::read_text;
using audio_common::run;
using audio_common::write_text;

class StorageTest : public testing::Test, public StoreAccess {
 protected:
  void TearDown() override { stop(); }

  // --- the store
  FileDB& db() override { return *db_; }
  void publish_changes(Changes changes) override {
    for (const ContentChange& change : changes) published += json::compact(change.kind) + "\n";
  }
  void content_changed(Changes changes) override { publish_changes(std::move(changes)); }
  void restart_scheduled_states() override { told += "restart "; }
  void skip_stored_tracks() override { told += "skip "; }
  center_rpc::CenterRpcClient* center_rpc_client() override { return center; }

  // --- the device
  void start() {
    db_.emplace(io.get_executor(), folder / "db.json", subsystems::database::load(folder / "db.json"), clock);
    storage.emplace(io.get_executor(), *this,
                    DevicePaths{internal, folder / "settings.json", folder / "tracks_status.json"}, clock);
    run(io, storage->open());
    tasks.emplace(io.get_executor());
    tasks->spawn(storage->run());
  }
  void stop() {
    if (tasks) run(io, tasks->stop());
    tasks.reset();
  }
  // As after SIGKILL: nothing is saved.
  void crash() {
    stop();
    start();
  }
  void insert_card() { run(io, storage->on_card_present(card)); }
  // Until what the storage does by itself has led to this.
  void wait_for(const std::function<bool()>& condition) {
    for (int i = 0; i < 6000 && !condition(); ++i) {
      io.restart();
      io.run_for(std::chrono::milliseconds(10));
    }
    EXPECT_TRUE(condition());
  }

  // --- files
  std::vector<UploadedTrack> upload(const std::vector<std::string>& contents, const std::string& tag = "music") {
    const UploadDirResult prepared = storage->prepare_upload(1000);
    const auto* ready = std::get_if<upload_dir::Ready>(&prepared);
    if (!ready) return {};
    std::vector<UploadedFile> files;
    for (const std::string& content : contents) {
      files.push_back({"song.mp3", tag, fmt::format("{}/{}.mp3", ready->path, ++last_file), content.size()});
      write_text(files.back().path, content);
    }
    std::vector<UploadedTrack> tracks;
    run(io, [&]() -> Task<> {
      auto added = co_await storage->add_tracks(std::move(files));
      if (added) tracks = std::move(*added);
    }());
    storage->release_reserved_space(1000);
    return tracks;
  }
  std::string stored(const Track& track) {  // the content, or the reason why there is none
    const auto path = storage->existing_track_file_path(track.signature.value_or(""));
    return path ? read_text(*path) : *json::value(path.error()).string();
  }
  static std::size_t count_files(const std::string& root) {
    const auto files = files_below(root, {"tracks", "preload", "upload"});
    return files ? files->size() : 0;
  }
  std::string migrate() {  // the error's reason, or ""
    std::string reason;
    run(io, [&]() -> Task<> {
      const auto migrated = co_await storage->migrate_to_external();
      if (!migrated) reason = migrated.error().reason + ": " + migrated.error().message;
    }());
    return reason;
  }

  audio_common::asio::io_context io{1};
  audio_common::TemporaryDirectory folder;
  audio_common::ManualClock clock{io.get_executor(), {}};
  std::string internal = folder / "internal", card = folder / "card";
  std::string published, told;
  center_rpc::CenterRpcClient* center = nullptr;
  std::optional<FileDB> db_;
  std::optional<DeviceStorage> storage;
  std::optional<audio_common::Tasks> tasks;
  int last_file = 0;
};

}  // namespace trackvault::storage
