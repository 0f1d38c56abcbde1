#include "analytics/spa/spl/processor.h"

#include <cfloat>
#include <numeric>
#include <stdexcept>

namespace {

using Biquad = SPLProcessor::BiquadCoefficients;
using Sections = std::span<const Biquad>;

constexpr float sample_rate = 48000, threshold_min = 0, threshold_max = 160;

constexpr Biquad SOS_A[] = {{0.234300599f, 0.468601197f, 0.234300599f, -0.224558458f, 0.0126066254f},
                            {1, -2.00020075f, 1.00020075f, -1.89387047f, 0.895159781f},
                            {1, -1.99979925f, 0.999799252f, -1.99461448f, 0.994621694f}};
constexpr Biquad SOS_C[] = {{0.197887167f, 0.395774335f, 0.197887167f, -0.224558458f, 0.0126066254f},
                            {1, -2, 1, -1.99461448f, 0.994621694f}};
constexpr Biquad SOS_Z[] = {{1, 0, 0, 0, 0}};
// One pole each, with time constants of 1 s, 125 ms and 35 ms.
constexpr Biquad SOS_SLOW[] = {{2.08333331e-05f, 0, 0, -0.999979138f, 0}};
constexpr Biquad SOS_FAST[] = {{0.000166666665f, 0, 0, -0.999833345f, 0}};
constexpr Biquad SOS_PEAK[] = {{0.000595238118f, 0, 0, -0.999404967f, 0}};

// One sample through sections in transposed direct form II.
template <std::size_t count>
float apply_sos_filter(const std::array<Biquad, count>& sections, float x, auto& states) {
#pragma GCC unroll 3
  for (std::size_t i = 0; i < count; ++i) {
    const Biquad& section = sections[i];
    auto& [s1, s2] = states[i];
    const float y = section.b0 * x + s1;
    s1 = section.b1 * x + s2 - section.a1 * y;
    s2 = section.b2 * x - section.a2 * y;
    x = y;
  }
  return x;
}

bool accept_threshold(float value, float& threshold) {
  if (value < threshold_min || value > threshold_max) return false;
  threshold = value;
  return true;
}

float decibels(float power) { return 10 * std::log10(power); }

}  // namespace

SPLProcessor::SPLProcessor(std::string_view freq_weighting, std::string_view time_weighting, float integration_time,
                           float threshold_upper, float threshold_lower, unsigned block_size,
                           const SPLCorrFilter& filter)
    : filter_(filter), integration_time_(integration_time), scratch_(block_size) {
  if (!set_freq_weighting(freq_weighting) || !set_time_weighting(time_weighting))
    throw std::invalid_argument("Invalid weighting combination");
  if (!set_threshold_upper(threshold_upper)) throw std::invalid_argument("Upper threshold out of range.");
  if (!set_threshold_lower(threshold_lower)) throw std::invalid_argument("Lower threshold out of range.");
  const float history_len = sample_rate * integration_time / static_cast<float>(block_size);
  if (!(history_len >= 1 && history_len < 0x1p32f)) throw std::invalid_argument("Integration time out of range.");
  energy_history_ = level_history_ = sorted_levels_ = std::vector<float>(static_cast<std::size_t>(history_len));
}

bool SPLProcessor::Weighting::select(Sections chosen) {
  if (chosen.empty()) return false;
  if (chosen.data() != sections.data()) *this = {chosen};
  return true;
}

bool SPLProcessor::set_freq_weighting(std::string_view name) {
  return freq_.select(name == "A" ? SOS_A : name == "C" ? SOS_C : name == "Z" ? SOS_Z : Sections());
}

bool SPLProcessor::set_time_weighting(std::string_view name) {
  return time_.select(name == "slow" ? SOS_SLOW : name == "fast" ? SOS_FAST : name == "peak" ? SOS_PEAK : Sections());
}

bool SPLProcessor::set_threshold_upper(float threshold) { return accept_threshold(threshold, threshold_upper_); }
bool SPLProcessor::set_threshold_lower(float threshold) { return accept_threshold(threshold, threshold_lower_); }

// All sections in one loop, with their states in registers: each waits only for its own last output.
template <std::size_t freq_sections>
float SPLProcessor::weighted_sum() {
  std::array<Biquad, freq_sections> sections;
  std::ranges::copy(freq_.sections.first<freq_sections>(), sections.begin());
  auto states = freq_.states;
  const Biquad smoother = time_.sections[0];
  float smoother_state = time_.states[0][0], sum = 0;
  for (const float sample : scratch_) {
    const float weighted = apply_sos_filter(sections, sample, states);
    const float smoothed = smoother.b0 * (weighted * weighted) + smoother_state;
    smoother_state = -smoother.a1 * smoothed;
    sum += smoothed;
  }
  freq_.states = states;
  time_.states[0][0] = analytics::settled(smoother_state, FLT_MIN);
  for (State& state : freq_.states)
    for (float& value : state) value = analytics::settled(value);
  return sum;
}

void SPLProcessor::calculate_metrics(std::span<const float> samples) {
  if (samples.size() != scratch_.size())
    throw std::range_error("SPLProcessor::calculate_metrics: size of samples differs from block_size");
  filter_.apply(samples, scratch_);
  const std::size_t sections = freq_.sections.size();
  const float sum = sections == 3 ? weighted_sum<3>() : sections == 2 ? weighted_sum<2>() : weighted_sum<1>();

  const std::size_t history_len = level_history_.size();
  energy_history_[(history_index_ + history_len - 1) % history_len] = block_mean_square_;
  block_mean_square_ = sum / static_cast<float>(scratch_.size());
  spl_ = decibels(block_mean_square_);
  level_history_[history_index_] = std::isnan(spl_) ? -INFINITY : spl_;  // the levels must have an order
  history_index_ = (history_index_ + 1) % history_len;
  above_threshold_upper_ = spl_ > threshold_upper_;
  below_threshold_lower_ = spl_ < threshold_lower_;
  summary_stale_ = true;
}

const SPLProcessor::Summary& SPLProcessor::summary() const {
  if (!summary_stale_) return summary_;
  const float energy_total = std::accumulate(energy_history_.begin(), energy_history_.end(), 0.0f);
  const float mean_energy = energy_total / static_cast<float>(energy_history_.size());
  std::ranges::copy(level_history_, sorted_levels_.begin());
  summary_.leq = decibels(mean_energy);
  summary_.sel = decibels(mean_energy * integration_time_);
  summary_.l50 = calculate_percentile(sorted_levels_, 50);  // first: it leaves the other two half of the work
  summary_.l10 = calculate_percentile(sorted_levels_, 90);
  summary_.l90 = calculate_percentile(sorted_levels_, 10);
  summary_stale_ = false;
  return summary_;
}

float SPLProcessor::calculate_percentile(std::span<float> values, float percent) {
  const auto count = static_cast<float>(values.size());
  const float rank = (count + 1) * percent / 100;
  if (!(rank > 1)) return std::ranges::min(values);
  if (rank >= count) return std::ranges::max(values);
  const auto whole = static_cast<std::size_t>(rank);
  std::ranges::nth_element(values, values.begin() + whole);
  const float lower = std::ranges::max(values.first(whole)), upper = values[whole];
  if (std::isinf(lower)) return lower;  // digital silence
  return lower + (rank - static_cast<float>(whole)) * (upper - lower);
}
