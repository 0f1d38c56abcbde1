#include "trackvault/player/audio_source_decoder/decoder_error.h"

#include <array>
#include <fmt/format.h>

#include "base/text.h"

namespace trackvault::player::audio_source_decoder {

namespace {

constexpr std::array<std::string_view, 5> names{"FetchEncodedAudio", "Unsupported", "ProbableDataCorruption",
                                                "RefusedPotentiallyMalicious", "DecodeUnderrun"};

}  // namespace

std::string debug_text(const DecoderError& error) {
  const auto name = names[static_cast<std::size_t>(error.kind)];
  if (error.kind == DecoderError::Kind::DecodeUnderrun) return std::string(name);
  if (error.kind == DecoderError::Kind::FetchEncodedAudio) {
    return fmt::format("{}({}, {})", name, base::quoted(error.text), error.wait_before_retry);
  }
  return fmt::format("{}({})", name, base::quoted(error.text));
}

}  // namespace trackvault::player::audio_source_decoder
