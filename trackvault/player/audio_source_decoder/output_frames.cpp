#include "trackvault/player/audio_source_decoder/output_frames.h"

#include <algorithm>

namespace trackvault::player::audio_source_decoder {

std::size_t OutputFrames::read(std::span<StereoFrame> buffer) {
  std::size_t filled = 0;
  while (filled < buffer.size()) {
    if (read_ == ready_.size()) {
      if (ended_) break;
      ready_.clear();
      read_ = 0;
      decode_more();
      continue;
    }
    const std::size_t count = std::min(buffer.size() - filled, ready_.size() - read_);
    std::copy_n(ready_.begin() + static_cast<std::ptrdiff_t>(read_), count,
                buffer.begin() + static_cast<std::ptrdiff_t>(filled));
    read_ += count;
    filled += count;
  }
  return filled;
}

void OutputFrames::decode_more() {
  const auto block = decoder_.decode();
  if (block && *block) return take(**block);
  if (!block) error_ = block.error();
  finish();
}

void OutputFrames::take(const AudioBlock& block) {
  // A stream may go on at another rate.
  if (!resampler_ || resampler_->source_rate() != block.sample_rate) {
    if (resampler_) resampler_->finish(ready_);
    if (block.sample_rate < lowest_sample_rate) {
      error_ = DecoderError{DecoderError::Kind::Unsupported, "sample rate too low"};
      ended_ = true;
      return;
    }
    resampler_.emplace(block.sample_rate);
  }
  resampler_->process(block.left, block.right, ready_);
}

void OutputFrames::finish() {
  if (resampler_) resampler_->finish(ready_);
  ended_ = true;
}

}  // namespace trackvault::player::audio_source_decoder
