#include "trackvault/player/audio_source_decoder/file_info.h"

#include "audio_common/logging.h"
#include "trackvault/player/audio_source_decoder/container.h"
#include "trackvault/player/audio_source_decoder/decoding_library.h"

namespace trackvault::player::audio_source_decoder {

constexpr std::string_view log_target = "audio_source_decoder::metadata";

FileInfo read_file_info(const std::string& path) {
  if (const auto loaded = load_decoding_library(); !loaded) {
    audio_common::log::error(log_target, "{}", loaded.error());
    return {};
  }
  auto file = open_file(path);
  if (!file) {
    audio_common::log::warn(log_target, "Failed to open file: {} (error: {})", path, file.error().text);
    return {};
  }
  const std::size_t dot = path.rfind('.');
  const auto container =
      Container::open(std::move(*file), dot == std::string::npos ? "" : std::string_view(path).substr(dot + 1));
  if (!container) return {};
  return {(*container)->new_tags().value_or(Tags{}), (*container)->duration()};
}

}  // namespace trackvault::player::audio_source_decoder
