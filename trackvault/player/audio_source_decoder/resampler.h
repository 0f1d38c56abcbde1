// From a source's sample rate to the sound card's 48,000 frames a second, by a cubic through the four
// samples around each output frame. Above that rate a low-pass is folded into the cubic, since what the
// card can't play would come back as noise. Positions are counted in whole numbers, so that a stream that
// runs for months drifts by nothing. Used on the decoder's thread only.
#pragma once

#include <algorithm>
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
inline std::int16_t to_sample(float value) {
  value = value == value ? value : 0.0f;
  value = std::min(std::max(value, -1.0f), 1.0f);
  return static_cast<std::int16_t>(std::min(static_cast<int>(value * 32768.0f), 32767));
}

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
  template <class Weigh>
  void interpolate_by(Weigh weigh, std::vector<StereoFrame>& out, std::uint64_t most);

  const int source_rate_;
  const std::size_t whole_step_;             // source frames between two output frames
  std::size_t part_step_ = 0;                // the rest, in places
  std::size_t places_ = 0;                   // between two source frames, where an output frame can lie
  std::size_t taps_ = 4;                     // source frames that an output frame is made of
  std::vector<float> weights_;               // taps_ for every place
  std::array<std::vector<float>, 2> sides_;  // what later output still needs, and the new block
  std::size_t first_ = 0;                    // in sides_, of the source frames of the next output frame
  std::size_t place_ = 0;                    // of the next output frame
  std::uint64_t taken_ = 0, given_ = 0;      // frames
};

}  // namespace trackvault::player::audio_source_decoder
