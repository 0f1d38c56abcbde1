// Tells a container by its first bytes, so that the decoding library is never asked to guess among its
// hundreds of formats. Free of state.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace trackvault::player::audio_source_decoder {

struct MpegFrameHeader {
  int layer;
  int sample_rate;
  int channels;
  std::size_t bytes;  // of the whole frame
};
std::optional<MpegFrameHeader> read_mpeg_frame_header(std::span<const std::byte> bytes);

struct FoundFormat {
  const char* name;   // the decoding library's; null when the bytes show none
  std::size_t begin;  // of what is known by it
};
// An MPEG stream that was joined in the middle of a frame is found by two frames in a row.
FoundFormat probe_format(std::span<const std::byte> head);

// For files whose first bytes say nothing.
const char* format_of_extension(std::string_view extension);

}  // namespace trackvault::player::audio_source_decoder
