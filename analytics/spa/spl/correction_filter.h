// The microphone's correction: five second-order sections and an FIR filter, all in parallel. One thread at a time.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "analytics/common/floats.h"

struct SPLCorrFilter {
 public:
  using Coefficients = std::span<const float, 5>;

  SPLCorrFilter(Coefficients a1, Coefficients a2, Coefficients b0, Coefficients b1, std::span<const float> fir_taps);

  // Throws std::range_error when the lengths differ. The two must not overlap. Allocates nothing.
  void apply(std::span<const float> input, std::span<float> output);

 private:
  static constexpr std::size_t longest_run = 1024, outputs_at_once = 32;

  // Four sections side by side.
  struct Sections {
    analytics::Float4 a1, a2, b0, b1, y_prev1, y_prev2;
  };

  void apply_iir(std::span<const float> input, std::span<float> output);
  void add_fir(std::span<float> output);  // of the run behind the history

  std::array<Sections, 2> sections_{};
  float x_prev_ = 0;
  std::vector<analytics::Float4> fir_taps_;  // each tap in all four lanes
  std::vector<float> fir_history_;           // the samples before the run, oldest first, then room for the run
};
