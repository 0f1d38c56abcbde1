// A folder of its own for files on their way into the store, with the space that prepare_upload reserved for them: for
// uploads and for what the center sends. Its end gives the space back and removes the folder with all that is still in
// it, whatever became of the task that held it. Loop thread.
#pragma once

#include <cstdint>
#include <string>
#include <system_error>

#include "audio_common/task.h"

namespace trackvault::storage {

class TrackStorage;

class ReservedFolder {
 public:
  // `upload_dir` and `bytes` are those of the reservation, which is this object's from now on.
  ReservedFolder(TrackStorage& storage, const std::string& upload_dir, std::uint64_t bytes);
  ReservedFolder(const ReservedFolder&) = delete;
  ~ReservedFolder();

  const std::string& path() const { return path_; }
  audio_common::Task<std::error_code> create();  // before the first file

 private:
  TrackStorage& storage_;
  const std::string path_;
  const std::uint64_t bytes_;
};

}  // namespace trackvault::storage
