// A sound level meter for blocks of samples at 48 kHz: correction, frequency weighting, time weighting, and a history
// of the blocks for the equivalent and percentile levels. One thread at a time; only the constructor allocates.
#pragma once

#include <string_view>

#include "analytics/spa/spl/correction_filter.h"

struct SPLProcessor {
 public:
  struct BiquadCoefficients {
    float b0, b1, b2, a1, a2;
  };

  // Throws std::invalid_argument.
  SPLProcessor(std::string_view freq_weighting, std::string_view time_weighting, float integration_time,
               float threshold_upper, float threshold_lower, unsigned block_size, const SPLCorrFilter& filter);

  // A setter that refuses changes nothing. Another weighting starts at rest; the same one keeps running.
  bool set_freq_weighting(std::string_view name);
  bool set_time_weighting(std::string_view name);
  bool set_threshold_upper(float threshold);
  bool set_threshold_lower(float threshold);

  // Throws std::range_error unless it is given one block.
  void calculate_metrics(std::span<const float> samples);

  // Of the last block, and 0 before the first. The history starts as zeros, which count.
  float get_spl() const { return spl_; }
  float get_leq() const { return summary().leq; }
  float get_sel() const { return summary().sel; }
  float get_l10() const { return summary().l10; }
  float get_l50() const { return summary().l50; }
  float get_l90() const { return summary().l90; }
  bool is_above_threshold_upper() const { return above_threshold_upper_; }
  bool is_below_threshold_lower() const { return below_threshold_lower_; }

  // Changes the order of the values, of which there is one at least.
  static float calculate_percentile(std::span<float> values, float percent);

 private:
  using State = std::array<float, 2>;
  struct Weighting {
    std::span<const BiquadCoefficients> sections;
    std::array<State, 3> states{};
    bool select(std::span<const BiquadCoefficients> chosen);
  };
  struct Summary {
    float leq, sel, l10, l50, l90;
  };

  template <std::size_t freq_sections>
  float weighted_sum();
  const Summary& summary() const;  // worked out when first asked for: it costs more than many blocks

  SPLCorrFilter filter_;
  Weighting freq_, time_;
  float integration_time_, threshold_upper_ = 0, threshold_lower_ = 0;
  std::vector<float> scratch_;  // one block

  std::vector<float> energy_history_, level_history_;
  std::size_t history_index_ = 0;
  float block_mean_square_ = 0;  // joins energy_history_ with the next block: LEQ covers the blocks before the newest
  float spl_ = 0;
  bool above_threshold_upper_ = false, below_threshold_lower_ = false;

  mutable Summary summary_{};
  mutable bool summary_stale_ = false;
  mutable std::vector<float> sorted_levels_;
};
