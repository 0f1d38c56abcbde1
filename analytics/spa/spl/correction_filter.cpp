#include "analytics/spa/spl/correction_filter.h"

#include <stdexcept>

using namespace analytics;

SPLCorrFilter::SPLCorrFilter(Coefficients a1, Coefficients a2, Coefficients b0, Coefficients b1,
                             std::span<const float> fir_taps)
    : fir_history_(fir_taps.size() + longest_run) {
  for (std::size_t j = 0; j < a1.size(); ++j) {
    Sections& four = sections_[j / 4];
    four.a1[j % 4] = a1[j];
    four.a2[j % 4] = a2[j];
    four.b0[j % 4] = b0[j];
    four.b1[j % 4] = b1[j];
  }
  for (const float tap : fir_taps) fir_taps_.push_back(Float4{tap, tap, tap, tap});
}

void SPLCorrFilter::apply(std::span<const float> input, std::span<float> output) {
  if (input.size() != output.size())
    throw std::range_error("IIRFilter::apply: Input and output vectors not of equal size.");
  for (std::size_t start = 0; start < input.size(); start += longest_run) {
    const std::size_t count = std::min(longest_run, input.size() - start);
    const std::span run(fir_history_.data() + fir_taps_.size(), count);
    std::ranges::copy(input.subspan(start, count), run.begin());
    silence_damage(run);
    apply_iir(run, output.subspan(start, count));
    add_fir(output.subspan(start, count));
  }
}

void SPLCorrFilter::apply_iir(std::span<const float> input, std::span<float> output) {
  auto [low, high] = sections_;
  float x_prev = x_prev_;
  for (std::size_t i = 0; i < input.size(); ++i) {
    const float x = input[i];
    const auto step = [&](Sections& four) {
      const Float4 y = four.b0 * x + four.b1 * x_prev - four.a2 * four.y_prev2 - four.a1 * four.y_prev1;
      four.y_prev2 = four.y_prev1;
      return four.y_prev1 = y;
    };
    output[i] = sum_of(step(low) + step(high));
    x_prev = x;
  }
  x_prev_ = x_prev;
  sections_ = {low, high};
  for (Sections& four : sections_) {
    four.y_prev1 = settled(four.y_prev1);
    four.y_prev2 = settled(four.y_prev2);
  }
}

// Many outputs at a time, so that each tap is loaded once for all of them and no sum waits for another. A last group
// that is not full reads stale samples, and drops what they give.
void SPLCorrFilter::add_fir(std::span<float> output) {
  static_assert(longest_run % outputs_at_once == 0);
  const float* const run = fir_history_.data() + fir_taps_.size();
  for (std::size_t first = 0; first < output.size(); first += outputs_at_once) {
    Float4 sums[outputs_at_once / 4]{};
    const float* delayed = run + first;
    for (const Float4 tap : fir_taps_) {
#pragma GCC unroll 8
      for (std::size_t group = 0; group < std::size(sums); ++group) sums[group] += tap * load4(delayed + 4 * group);
      --delayed;
    }
    float results[outputs_at_once];
#pragma GCC unroll 8
    for (std::size_t group = 0; group < std::size(sums); ++group) {
      const Float4 sum = sums[group];
      std::memcpy(results + 4 * group, &sum, sizeof sum);
    }
    for (std::size_t i = 0; i < std::min(outputs_at_once, output.size() - first); ++i) output[first + i] += results[i];
  }
  std::copy_n(fir_history_.data() + output.size(), fir_taps_.size(), fir_history_.data());
}
