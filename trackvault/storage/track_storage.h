// The seam between the store and what keeps its audio files: the storage side looks after the files, the memory card,
// indexing and downloads; the store knows players, clients and the scheduler. Each sees the other through this header
// only.
//
// Everything here belongs to the loop's thread. A plain function is one whole step: it changes the state at once and
// waits for nothing, so that a player's question never stands behind a slow card. File work that takes time is done
// around such steps, by tasks.
#pragma once

#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "center_rpc/center_rpc_client.h"
#include "http/message.h"
#include "trackvault/storage/subsystems/database/filedb.h"
#include "trackvault/tk_shared/center_content.h"
#include "trackvault/tk_shared/content_change.h"
#include "trackvault/tk_shared/content_error.h"
#include "trackvault/tk_shared/storage_location.h"
#include "trackvault/tk_shared/track.h"

namespace trackvault::storage {

using namespace tk_shared;
using audio_common::Task;
using subsystems::database::DeletedTrack;
using subsystems::database::FileDB;
using subsystems::database::Result;

// What the storage side needs of the store. Implemented by content_store::Trackvault.
class StoreAccess {
 public:
  virtual ~StoreAccess() = default;

  virtual FileDB& db() = 0;
  // The API's subscribers are told.
  virtual void publish_changes(Changes changes) = 0;
  // The same for tracks, tracklists or trigger actions that came or went: players look again at what they can play,
  // and the scheduler at what there is to schedule.
  virtual void content_changed(Changes changes) = 0;

  // The memory card is there, after whatever was done to take it into use: what the scheduler wants to be playing
  // starts again.
  virtual void restart_scheduled_states() = 0;
  // The card is gone, and the store's files were on it: players leave the track that they play. Web radio goes on.
  virtual void skip_stored_tracks() = 0;

  // Null until the site is known.
  virtual center_rpc::CenterRpcClient* center_rpc_client() = 0;
};

enum class TrackFileError : std::uint8_t {
  UnknownTrackId,
  StorageUnavailableAtTheMoment,
  StorageAvailableButFileDoesNotExist,
};
constexpr auto describe(json::As<TrackFileError>) {
  return json::names("TrackFileError", "UnknownTrackId", "StorageUnavailableAtTheMoment",
                     "StorageAvailableButFileDoesNotExist");
}

// Where a client's files may be written, or why not. `Ready` holds a reservation until release_reserved_space.
namespace upload_dir {
struct Ready {
  std::string path;
};
struct NotEnoughSpace {
  StorageLocation location;
};
struct NoStorage {};
struct CreateFailed {
  std::string path, error;
};
}  // namespace upload_dir
using UploadDirResult =
    std::variant<upload_dir::Ready, upload_dir::NotEnoughSpace, upload_dir::NoStorage, upload_dir::CreateFailed>;

struct UploadedFile {
  std::string client_file_name;  // as the client sent it; never a path
  std::string tag;               // the track's only one
  std::string path;              // the whole file, written and synced
  std::uint64_t bytes = 0;
};
struct UploadedTrack {
  std::uint64_t bytes = 0;
  Track track;
  std::optional<TrackId> track_id;  // absent: this file could not be stored
};
constexpr auto describe(json::As<UploadedTrack>) {
  return json::record("UploadedTrack", json::open, json::member("bytes", &UploadedTrack::bytes),
                      json::member("track", &UploadedTrack::track), json::member("track_id", &UploadedTrack::track_id));
}

class TrackStorage {
 public:
  virtual ~TrackStorage() = default;

  // Reads the settings and tidies up the internal storage. Awaited once, before anything else here is used.
  virtual Task<> open() = 0;
  // Follows the memory card and indexes the files. Runs until cancelled.
  virtual Task<> run() = 0;

  // --- for players and clients
  virtual StorageLocation location() const = 0;
  virtual bool is_available() const = 0;  // false: the files are on a card that isn't there
  virtual const TrackStates& track_states() const = 0;
  // The regular file with that signature as its name.
  virtual std::expected<std::string, TrackFileError> existing_track_file_path(std::string_view signature) const = 0;
  // The database has forgotten these tracks. Their states go at once; a file that no other track uses is deleted
  // later, when the database on disk doesn't name it any more. The changes are not published yet.
  virtual Changes remove_tracks(const std::vector<DeletedTrack>& tracks) = 0;
  // Ends when the database as it is now is on disk. Where there is no room for it, those files go first.
  virtual Task<Result<void>> save_database() = 0;

  // --- uploads
  virtual UploadDirResult prepare_upload(std::uint64_t bytes) = 0;
  virtual void release_reserved_space(std::uint64_t bytes) = 0;  // once for every `Ready`, with the same number
  // Takes the files over. Ends when the database that names them is on disk; when that fails, they are taken back.
  // One result for each file, in order.
  virtual Task<Result<std::vector<UploadedTrack>>> add_tracks(std::vector<UploadedFile> files) = 0;

  // --- all files at once
  virtual Task<Result<void>> migrate_to_external() = 0;
  // All of it is there and on disk, or nothing. Given up when the caller leaves: he may be removing it by then.
  virtual Task<Result<void>> sync_center_content(CenterContent content, http::Caller& caller) = 0;
  // The site is deleted: removes the settings and everything that the store made on every storage, and writes nothing
  // any more. Failures are ignored.
  virtual Task<> delete_files() = 0;
};

// The store makes its storage side when it is made itself, and owns it.
using MakeTrackStorage = std::function<std::unique_ptr<TrackStorage>(StoreAccess&)>;

// The storage of the device. `internal_dir` is where its own files go; the settings file is in the working directory.
std::unique_ptr<TrackStorage> make_track_storage(const audio_common::asio::any_io_executor& executor,
                                                 StoreAccess& store, std::string internal_dir,
                                                 audio_common::Clock& clock = audio_common::system_clock());

}  // namespace trackvault::storage
