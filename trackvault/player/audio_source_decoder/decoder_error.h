// Why a source cannot be decoded. A value; its debug text goes out in the player's events.
#pragma once

#include <cstdint>
#include <string>

namespace trackvault::player::audio_source_decoder {

struct DecoderError {
  enum class Kind : std::uint8_t {
    FetchEncodedAudio,            // the encoded bytes could not be fetched; raised by media sources
    Unsupported,                  // a format, codec or feature that cannot be played
    ProbableDataCorruption,       // the data is malformed
    RefusedPotentiallyMalicious,  // a limit on the data was exceeded
    DecodeUnderrun,               // the input ran dry
  };

  Kind kind;
  std::string text;  // empty for DecodeUnderrun

  bool operator==(const DecoderError&) const = default;
};

// FetchEncodedAudio("connection reset", false), Unsupported("..."), DecodeUnderrun
std::string debug_text(const DecoderError& error);

}  // namespace trackvault::player::audio_source_decoder
