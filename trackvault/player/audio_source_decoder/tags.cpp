#include "trackvault/player/audio_source_decoder/tags.h"

#include <algorithm>

#include "json/utf8.h"

namespace trackvault::player::audio_source_decoder {

std::string shown_text(std::string_view text) {
  std::size_t end = std::min(text.size(), longest_text);
  // Not in the middle of a character.
  while (end > 0 && end < text.size() && (text[end] & 0xc0) == 0x80) --end;
  return json::valid_utf8(text.substr(0, end));
}

}  // namespace trackvault::player::audio_source_decoder
