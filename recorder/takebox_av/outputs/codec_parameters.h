// What the "codecs" parameter of a MIME type (RFC 6381) needs to know of a codec's configuration bytes. Free of state.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace recorder {

using Extradata = std::span<const std::uint8_t>;

struct H264Parameters {
  std::uint8_t profile, constraint_flags, level;
};
// From a configuration record, or a sequence parameter set behind its start code.
std::optional<H264Parameters> h264_parameters(Extradata extradata);

std::optional<std::uint8_t> aac_audio_object_type(Extradata extradata);

struct Av1Parameters {
  std::uint8_t profile = 0, level = 0;
  char tier = 'M';
  std::uint8_t bit_depth = 0;  // stays 0 for a reserved profile
};
// From a sequence header OBU.
std::optional<Av1Parameters> av1_parameters(Extradata extradata);

}  // namespace recorder
