// The content that the center schedules: whether it is consistent, and where its files come from. The center is asked
// for the files' addresses over the external broker, the files are fetched over HTTP.
//
// Loop thread; the storage side's sync_center_content is the only user.
#pragma once

#include <expected>
#include <map>
#include <string>
#include <vector>

#include "audio_common/clock.h"
#include "trackvault/storage/track_storage.h"

namespace trackvault::storage {

// Gives the tag of the content's library, which all of it has.
Result<std::string> check_center_content(const CenterContent& content);

struct DownloadedTrack {
  std::string path;
  TrackId id;
  Track track;  // the center's, with signature, size and duration of the file
};

// Into the folder. Gives up when the center or a server stays away for two minutes.
Task<Result<std::vector<DownloadedTrack>>> download_tracks(StoreAccess& store, std::map<TrackId, Track> tracks,
                                                           std::string tag, std::string folder,
                                                           audio_common::Clock& clock);

// Writes the message into the log and makes it the error.
std::unexpected<ApiError> log_and_fail(std::string_view message);

}  // namespace trackvault::storage
