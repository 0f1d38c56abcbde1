// What a sound file says about itself. The content store indexes files with it. Blocks while it reads
// the file; any thread may call it, several at once.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "trackvault/player/audio_source_decoder/tags.h"

namespace trackvault::player::audio_source_decoder {

struct FileInfo {
  Tags tags;
  std::optional<std::chrono::seconds> duration;  // whole seconds, truncated
};

// A file that cannot be opened or looked into (one log line), or is no sound file, gives an empty FileInfo.
FileInfo read_file_info(const std::string& path);

}  // namespace trackvault::player::audio_source_decoder
