// The tags of MPEG audio. Those in front of it hold pictures and packed texts of any size; the older ID3v1 has a few
// bytes behind it. Free of state.
#pragma once

#include <string>
#include <string_view>

namespace trackvault::player::audio_source_decoder {

// The length of a tag that the bytes begin with, its header included; 0 when there is none.
std::size_t id3_tag_length(std::string_view bytes);

// A small tag with the title, artist and album of the given one, which may be cut; empty when it has none.
std::string id3_texts(std::string_view tag);

inline constexpr std::size_t id3v1_length = 128;

// The same of an ID3v1 tag.
std::string id3v1_texts(std::string_view tag);

}  // namespace trackvault::player::audio_source_decoder
