// The codec side of a decoder: encoded packets in, blocks of floats out. Used on the decoder's thread only.
#pragma once

#include <expected>
#include <memory>
#include <optional>

#include "trackvault/player/audio_source_decoder/audio_source_decoder.h"
#include "trackvault/player/audio_source_decoder/packet.h"

struct AVCodecParameters;

namespace trackvault::player::audio_source_decoder {

class Codec {
 public:
  // Whether the decoding library may decode the track; it could do so for hundreds of codecs.
  static bool may_decode(const AVCodecParameters& track);
  // For those and Opus; another codec is Unsupported.
  static std::expected<std::unique_ptr<Codec>, DecoderError> create(const AVCodecParameters& track);
  virtual ~Codec() = default;

  // Takes a packet, or a null pointer for the end; then next() gives its blocks until there are none left.
  virtual std::expected<void, DecoderError> send(const Packet* packet) = 0;
  virtual std::expected<std::optional<AudioBlock>, DecoderError> next() = 0;
};

}  // namespace trackvault::player::audio_source_decoder
