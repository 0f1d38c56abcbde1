// The tags of a source as they stand in it; nothing is split or guessed here.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace trackvault::player::audio_source_decoder {

struct Tags {
  std::optional<std::string> title, artist, album;

  bool operator==(const Tags&) const = default;
};

// The text with U+FFFD in the place of every byte that is no UTF-8: files and stations write what they like.
std::string valid_utf8(std::string_view text);

}  // namespace trackvault::player::audio_source_decoder
