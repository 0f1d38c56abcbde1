// Small tools of the signal code.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

namespace analytics {

// Four samples at a time; the compiler chooses the processor's instructions.
using Float4 = float __attribute__((vector_size(16)));

inline Float4 load4(const void* unaligned) {
  Float4 values;
  std::memcpy(&values, unaligned, sizeof values);
  return values;
}
inline Float4 min4(Float4 a, Float4 b) { return a < b ? a : b; }
inline Float4 max4(Float4 a, Float4 b) { return a > b ? a : b; }
inline float sum_of(Float4 v) { return (v[0] + v[1]) + (v[2] + v[3]); }
inline float min_of(Float4 v) { return std::min({v[0], v[1], v[2], v[3]}); }
inline float max_of(Float4 v) { return std::max({v[0], v[1], v[2], v[3]}); }

// Full scale is 1, and no gain lifts a sound 40 dB above it. Where a sample is there, or is no number, the memory held
// something else than sound, and its neighbours may not count either: a level that took them in would be too high for
// minutes, or no usable number ever again. Asked of a few samples at a time, since one bad sample in each buffer must
// not deafen.
inline bool is_sound(std::span<const float> samples) {
  return std::ranges::all_of(samples, [](float sample) { return std::abs(sample) < 1e2f; });
}

// The few samples around a damaged one, which go with it.
inline constexpr std::size_t neighbourhood = 32;

inline void silence_damage(std::span<float> samples) {
  while (!samples.empty()) {
    const auto few = samples.first(std::min(neighbourhood, samples.size()));
    if (!is_sound(few)) std::ranges::fill(few, 0);
    samples = samples.subspan(few.size());
  }
}

// In digital silence a recursive filter's state never reaches zero: it stays among the denormal numbers, where some
// processors are a hundred times slower. Nor would it ever lose an infinity. Filters pass their states through this
// once per block; the default is 500 dB below full scale.
inline float settled(float state, float smallest = 1e-25f) {
  return std::isfinite(state) && std::abs(state) >= smallest ? state : 0;
}
inline Float4 settled(Float4 v) { return Float4{settled(v[0]), settled(v[1]), settled(v[2]), settled(v[3])}; }

}  // namespace analytics
