#include "trackvault/storage/reserved_folder.h"

#include <filesystem>

#include "audio_common/logging.h"
#include "audio_common/uuid.h"
#include "trackvault/storage/track_storage.h"

namespace trackvault::storage {

namespace fs = std::filesystem;

ReservedFolder::ReservedFolder(TrackStorage& storage, const std::string& upload_dir, std::uint64_t bytes)
    : storage_(storage), path_(upload_dir + "/" + text(audio_common::random_uuid())), bytes_(bytes) {}

Task<std::error_code> ReservedFolder::create() {
  co_return co_await audio_common::blocking([this] {
    std::error_code error;
    fs::create_directory(path_, error);
    return error;
  });
}

ReservedFolder::~ReservedFolder() {
  audio_common::asio::post(audio_common::blocking_pool(), [path = path_] {
    std::error_code error;
    fs::remove_all(path, error);
    if (error) {
      audio_common::log::warn("trackvault::center_content_download", "Failed to remove temp dir after upload: {}",
                              error.message());
    }
  });
  // What is still in the folder counts as used space until it is gone.
  storage_.release_reserved_space(bytes_);
}

}  // namespace trackvault::storage
