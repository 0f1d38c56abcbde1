#include "trackvault/player/audio_source_decoder/file_info.h"

#include "audio_common/logging.h"
#include "trackvault/player/audio_source_decoder/container.h"

namespace trackvault::player::audio_source_decoder {

FileInfo read_file_info(const std::string& path) {
  auto file = open_file(path);
  if (!file) {
    audio_common::log::warn("audio_source_decoder::metadata", "Failed to open file: {} (error: {})", path,
                            file.error().text);
    return {};
  }
  const std::size_t dot = path.rfind('.');
  const auto container =
      Container::open(std::move(*file), dot == std::string::npos ? "" : std::string_view(path).substr(dot + 1));
  if (!container) return {};
  return {(*container)->new_tags().value_or(Tags{}), (*container)->duration()};
}

}  // namespace trackvault::player::audio_source_decoder
