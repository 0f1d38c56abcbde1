#include "analytics/spa/aad/envelope.h"

namespace analytics::spa::aad {

namespace {

constexpr Float4 chains(float p, float q) { return Float4{p, p, q, q}; }
constexpr Float4 allpass[] = {chains(0.9081669f, 0.80729806f), chains(0.9848098f, 0.9607085f),
                              chains(0.11824433f, 0.38141844f), chains(0.6342009f, 0.9960786f)};

}  // namespace

void Envelope::weight(Block& samples) {
  auto [z1, z2, z3, z4, z5, z6] = weighting_state_;
  for (float& sample : samples) {
    const float w = 0.7545507f * sample + z1;
    z1 = 0.40532255f * w + z2;
    z2 = -0.04107159f * w;
    const float y1 = w + z3;
    z3 = (z4 - 2 * w) + 1.893939f * y1;
    z4 = w - 0.8952273f * y1;
    const float y2 = y1 + z5;
    z5 = (z6 - 2 * y1) + 1.9946145f * y2;
    z6 = y1 - 0.9946217f * y2;
    sample = y2;
  }
  weighting_state_ = {z1, z2, z3, z4, z5, z6};
}

void Envelope::follow(Block& samples) {
  auto state = quad_state_;
  for (int i = 0; i < block_frames; i += 2) {
    Float4 u{samples[i], samples[i + 1], samples[i], samples[i + 1]};
#pragma GCC unroll 4
    for (std::size_t section = 0; section < std::size(allpass); ++section) {
      const Float4 y = allpass[section] * (u + state[section + 1]) - state[section];
      state[section] = u;
      u = y;
    }
    state.back() = u;
    const Float4 squares = u * u;
    samples[i] = squares[0] + squares[2];
    samples[i + 1] = squares[1] + squares[3];
  }
  quad_state_ = state;
  for (float& sample : samples) sample = std::sqrt(sample);
}

void Envelope::settle() {
  for (float& state : weighting_state_) state = settled(state);
  for (Float4& state : quad_state_) state = settled(state);
}

float Envelope::robust_level(const Block& envelope) {
  float smallest = std::min(envelope[0], envelope[1]), largest = std::max(envelope[0], envelope[1]), sum = 0;
  for (int i = 2; i < block_frames; ++i) {
    const float value = envelope[i];
    sum += std::max(smallest, std::min(value, largest));
    smallest = std::min(smallest, value);
    largest = std::max(largest, value);
  }
  return sum * 0.071428575f;
}

}  // namespace analytics::spa::aad
