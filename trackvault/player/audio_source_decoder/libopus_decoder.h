// Opus through libopus.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "trackvault/player/audio_source_decoder/codec.h"

struct OpusDecoder;  // libopus

namespace trackvault::player::audio_source_decoder::libopus_decoder {

class OpusDecoder final : public Codec {
 public:
  static std::expected<std::unique_ptr<Codec>, DecoderError> create(int channels);
  ~OpusDecoder() override;

  std::expected<void, DecoderError> send(const Packet* packet) override;
  std::expected<std::optional<AudioBlock>, DecoderError> next() override;

 private:
  // The longest packet, 120 ms at 48 kHz.
  static constexpr int most_frames = 5760;
  // Opus has no rate of its own: what a container states is that of the recording.
  static constexpr int sample_rate = 48000;

  OpusDecoder(::OpusDecoder* state, int channels) : state_(state), channels_(channels) {}

  ::OpusDecoder* const state_;
  const int channels_;
  std::array<std::int16_t, 2 * most_frames> scratch_{};  // interleaved
  std::array<std::vector<float>, 2> sides_;
  bool has_block_ = false;
};

}  // namespace trackvault::player::audio_source_decoder::libopus_decoder
