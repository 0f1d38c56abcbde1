// An encoded packet as the container delivers it, and how long it lasts.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <span>

#include "trackvault/player/audio_source_decoder/decoder_error.h"

struct AVPacket;

namespace trackvault::player::audio_source_decoder {

class Packet {
 public:
  Packet();
  Packet(const Packet&) = delete;
  ~Packet();

  std::span<const std::byte> bytes() const;

  AVPacket* const av;
  std::uint32_t ticks = 0;     // the duration that the container states, in ticks of its track; 0: none stated
  std::int16_t opus_gain = 0;  // of its song, in 1/256 dB; the codec has to apply it
};

struct TimeBase {  // seconds a tick
  int numerator, denominator;
};

// From the ticks, else from what an Opus packet says of itself, else zero.
std::expected<std::chrono::microseconds, DecoderError> packet_duration(bool is_opus, TimeBase time_base,
                                                                       std::uint32_t ticks,
                                                                       std::span<const std::byte> bytes);

}  // namespace trackvault::player::audio_source_decoder
