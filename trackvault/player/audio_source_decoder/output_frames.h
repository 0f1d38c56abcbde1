// A source as the sound card wants it: 16-bit stereo at 48,000 frames a second. Owns the decoder and is
// used on the decoder's thread only.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "trackvault/player/audio_source_decoder/audio_source_decoder.h"
#include "trackvault/player/audio_source_decoder/resampler.h"

namespace trackvault::player::audio_source_decoder {

class OutputFrames {
 public:
  explicit OutputFrames(AudioSourceDecoder decoder) : decoder_(std::move(decoder)) {}

  // Fills the buffer as far as the source goes. Fewer frames than it holds: the source has ended, by
  // error() if there is one.
  std::size_t read(std::span<StereoFrame> buffer);
  const std::optional<DecoderError>& error() const { return error_; }

 private:
  void decode_more();
  void take(const AudioBlock& block);
  void finish();

  AudioSourceDecoder decoder_;
  std::optional<Resampler> resampler_;
  std::vector<StereoFrame> ready_;
  std::size_t read_ = 0;  // of ready_
  bool ended_ = false;
  std::optional<DecoderError> error_;
};

}  // namespace trackvault::player::audio_source_decoder
