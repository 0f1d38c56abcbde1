// From a source's sample rate to the sound card's 48,000 frames a second, by a cubic through the four
// samples around each output frame. Positions are counted in whole numbers, so that a stream that runs
// for months drifts by nothing. Used on the decoder's thread only.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace trackvault::player::audio_source_decoder {

struct StereoFrame {
  std::int16_t left, right;
  bool operator==(const StereoFrame&) const = default;
};

inline constexpr int output_rate = 48000;

// Clamped, scaled and truncated; 1.0 gives 32767, no number gives 0.
std::int16_t to_sample(float value);

class Resampler {
 public:
  explicit Resampler(int source_rate);

  int source_rate() const { return source_rate_; }

  // Appends what the block completes. The last frames of a block come with the next one.
  void process(std::span<const float> left, std::span<const float> right, std::vector<StereoFrame>& out);
  // Appends the rest: in all, source frames * 48000 / source rate.
  void finish(std::vector<StereoFrame>& out);

 private:
  void interpolate(std::vector<StereoFrame>& out, std::uint64_t most);

  const int source_rate_;
  const std::size_t whole_step_;             // source frames between two output frames
  const int part_step_;                      // the rest, in 48000ths
  std::array<std::vector<float>, 2> sides_;  // what later output still needs, and the new block
  std::size_t position_ = 1;                 // in sides_, of the sample at or before the next output frame
  int part_ = 0;                             // how far behind it, in 48000ths
  std::uint64_t taken_ = 0, given_ = 0;      // frames
};

}  // namespace trackvault::player::audio_source_decoder
