#include "trackvault/player/audio_source_decoder/tags.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "base/text.h"
#include "json/utf8.h"

namespace trackvault::player::audio_source_decoder {

std::string shown_text(std::string_view text) {
  std::size_t end = std::min(text.size(), longest_text);
  // Not in the middle of a character.
  while (end > 0 && end < text.size() && (text[end] & 0xc0) == 0x80) --end;
  return json::valid_utf8(text.substr(0, end));
}

Tags read_vorbis_comment(std::string_view comment) {
  const auto take = [&](std::size_t length) {
    const std::string_view taken = comment.substr(0, length);
    comment.remove_prefix(taken.size());
    return taken;
  };
  const auto take_number = [&] {
    std::uint32_t number = 0;
    const std::string_view bytes = take(sizeof number);
    std::memcpy(&number, bytes.data(), bytes.size());
    return number;
  };

  Tags tags;
  take(take_number());  // the encoder's name
  for (std::uint32_t left = take_number(); left > 0 && !comment.empty(); --left) {
    std::string_view value = take(take_number());
    const std::string_view key = base::take_until('=', value);
    if (base::equals_ignoring_case(key, "title")) tags.title = shown_text(value);
    if (base::equals_ignoring_case(key, "artist")) tags.artist = shown_text(value);
    if (base::equals_ignoring_case(key, "album")) tags.album = shown_text(value);
  }
  return tags;
}

}  // namespace trackvault::player::audio_source_decoder
