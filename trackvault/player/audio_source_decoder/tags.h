// The tags of a source as they stand in it; nothing is split or guessed here.
#pragma once

#include <optional>
#include <string>

namespace trackvault::player::audio_source_decoder {

struct Tags {
  std::optional<std::string> title, artist, album;

  bool operator==(const Tags&) const = default;
};

}  // namespace trackvault::player::audio_source_decoder
