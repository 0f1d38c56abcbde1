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

// Bytes. A longer text of a source is cut: every listener gets it, and the store keeps it.
inline constexpr std::size_t longest_text = 4096;

// A text from outside as it may be shown: UTF-8, and not too long. What isn't UTF-8 is read as Windows-1252, which old
// files and many stations use.
std::string shown_text(std::string_view text);

// A Vorbis comment, as FLAC and Ogg have it. Of a tag that occurs twice the last one counts.
Tags read_vorbis_comment(std::string_view comment);

}  // namespace trackvault::player::audio_source_decoder
