// The envelope of one channel at 48 kHz, a block at a time: an optional A-weighting, then two allpass chains whose
// outputs are 90 degrees apart. Belongs to the follower.
#pragma once

#include <array>

#include "analytics/common/floats.h"

namespace analytics::spa::aad {

inline constexpr int block_frames = 16;
using Block = std::array<float, block_frames>;

// Of one channel, whose samples are `stride` apart; silence where one is damaged.
inline Block block_at(const float* first_sample, std::size_t stride) {
  Block block;
  for (std::size_t i = 0; i < block.size(); ++i) block[i] = first_sample[i * stride];
  return is_sound(block) ? block : Block{};
}

class Envelope {
 public:
  // Both work in place.
  void weight(Block& samples);
  void follow(Block& samples);
  // Now and then; see `settled`.
  void settle();

  // The mean of the envelope without its largest and its smallest value.
  static float robust_level(const Block& envelope);

 private:
  std::array<float, 6> weighting_state_{};
  // The chains' input and each section's output of two samples ago. A section never mixes even and odd samples, so
  // the four lanes are: chain P even, P odd, chain Q even, Q odd.
  std::array<Float4, 5> quad_state_{};
};

}  // namespace analytics::spa::aad
