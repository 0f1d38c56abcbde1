// The storage of the device: files in its internal directory or on the memory card. This is what make_track_storage
// makes.
//
// State belongs to the loop's thread and changes in whole steps. Whoever gives files a place in the track storage, or
// takes it from them, holds `files_` from the look at the disk to the step that tells the database. Players' questions
// never wait for it, and nothing under it waits for a network, a bus or the copying of many files.
#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "trackvault/storage/memory_card.h"
#include "trackvault/storage/store_file.h"
#include "trackvault/storage/track_storage.h"

namespace trackvault::storage {

struct DevicePaths {
  std::string internal_dir;
  std::string settings = "settings.json";
  std::string tracks_status = "/run/trackvault/server-report-files/tracks_status.json";  // for the server report
};

class DeviceStorage final : public TrackStorage {
 public:
  DeviceStorage(const audio_common::asio::any_io_executor& executor, StoreAccess& store, DevicePaths paths,
                audio_common::Clock& clock);

  Task<> open() override;
  Task<> run() override;

  StorageLocation location() const override { return location_; }
  bool is_available() const override { return location_ != StorageLocation::External || card_dir_; }
  const TrackStates& track_states() const override { return track_states_; }
  std::expected<std::string, TrackFileError> existing_track_file_path(std::string_view signature) const override;
  Changes remove_tracks(const std::vector<DeletedTrack>& tracks) override;
  Task<Result<void>> save_database() override;

  UploadDirResult prepare_upload(std::uint64_t bytes) override;
  void release_reserved_space(std::uint64_t bytes) override;
  Task<Result<std::vector<UploadedTrack>>> add_tracks(std::vector<UploadedFile> files) override;

  Task<Result<void>> migrate_to_external() override;
  Task<Result<void>> sync_center_content(CenterContent content, http::Caller& caller) override;
  Task<> delete_files() override;

  // What the memory card's link tells.
  Task<> on_card_present(std::string path);
  void on_card_absent();

 private:
  std::optional<std::string> current_root() const;
  void publish_location();
  Task<> clean_up(const std::string& root);

  // --- files on their way in, under `files_`
  struct NewFile {
    std::string path;
    Track track;
    std::optional<TrackId> id;  // given by the center, else by the database
    std::error_code error;      // why it is not stored
    TagSelection new_tags;      // what the database's track has got through it
  };
  using NewFiles = std::vector<NewFile>;
  Task<> store_files(NewFiles& files, Original original);
  void add_to_database(NewFiles& files);
  Changes take_back(const NewFiles& files);
  void tracks_came(const std::vector<TrackId>& ids, Changes changes);

  Task<> index_files();
  Task<> find_track_files(const std::string& root);
  Task<bool> take_in(std::vector<std::string> paths, const std::string& root);
  Task<bool> take_in_what_fits(NewFiles& files, const std::string& root);

  void delete_later(std::string signature);
  Task<> delete_unneeded_files();
  Task<> delete_files_unneeded_at(base::Snapshot revision);
  void write_status();
  Task<> write_status_file();

  // --- migration
  Task<> carry_out_migrations();
  Task<Result<void>> migrate();
  Task<std::expected<void, std::string>> copy_to_card(const std::string& card);
  Task<> remove_copied_files(const std::string& card);

  // --- the center's content
  Task<Result<NewFiles>> download_missing(const CenterContent& content, std::string tag, std::string folder);
  Result<void> apply(const CenterContent& content, NewFiles& downloaded);
  void take_back(const CenterContent& content, const NewFiles& downloaded);

  StoreAccess& store_;
  const DevicePaths paths_;
  audio_common::Clock& clock_;

  StorageLocation location_ = StorageLocation::Undecided;
  std::optional<std::string> card_dir_;  // while the card is there and can be used
  unsigned cards_pulled_ = 0;
  TrackStates track_states_;
  std::uint64_t reserved_bytes_ = 0;
  // While files are being moved to the card: what comes of it.
  std::shared_ptr<std::optional<Result<void>>> migration_;
  audio_common::Wakeup migration_ended_;
  // "tracks/ab/cdef...": what the card has just as the device has it. Whoever removes a track file, whose name another
  // one may get, takes it out of here.
  std::set<std::string> copied_;
  bool is_deleted_ = false;

  audio_common::Mutex files_;
  MemoryCard card_;

  // What the tasks of run() have to do.
  bool index_wanted_ = false;  // of the current root
  // Signatures whose tracks are gone, and since which revision of the database.
  std::map<std::string, base::Snapshot> unneeded_files_;
  bool status_changed_ = false;
  audio_common::Wakeup work_came_;
};

}  // namespace trackvault::storage
