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
  // Clients know this one with a flag, which is never set.
  const auto flag = error.kind == DecoderError::Kind::FetchEncodedAudio ? ", false" : "";
  return fmt::format("{}({}{})", name, base::quoted(error.text), flag);
}

}  // namespace trackvault::player::audio_source_decoder
