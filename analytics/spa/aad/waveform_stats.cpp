#include "analytics/spa/aad/waveform_stats.h"

#include <numeric>

#include "analytics/metrics/prbmtrcs.h"

namespace analytics::spa::aad {

namespace {

constexpr unsigned blocks_per_record = 60, max_records = 8;

float mean_of(const float* first, const float* end) {
  return std::accumulate(first, end, 0.0f) / static_cast<float>(end - first);
}

}  // namespace

void LowBand::clear_filters() {
  ap_state_ = {};
  hb_odd_ = {};
  hb_even_ = {};
}

LowBand::Sums LowBand::add(const Block& samples, float dc) {
  Sums sums;
  float* const newest = &held_[block_frames];
  std::ranges::copy(samples, newest);
  if (phase_ == 1) decimate(&held_[0], dc, &dec_out_[0]);
  if (phase_ == 2) decimate(&held_[8], dc, &dec_out_[8]);
  if (phase_ == 3) sums = half_band();
  std::copy_n(newest, block_frames, held_.begin());
  phase_ = phase_ % 3 + 1;
  return sums;
}

// The samples are added to themselves behind three allpass sections, which cancels what the lower rate can't hold.
void LowBand::decimate(const float* samples, float dc, float* out) {
  constexpr float ap_coef = 0.2679492f;  // 2 - sqrt(3)
  auto state = ap_state_;
  for (int output = 0; output < 8; ++output) {
    float x = 0, y = 0;
#pragma GCC unroll 3
    for (int i = 0; i < 3; ++i) {
      y = x = (*samples++ - dc) * 0.5f;
#pragma GCC unroll 3
      for (int section = 0; section < 3; ++section) {
        float &p = state[2 * section], &q = state[2 * section + 1];
        const float e = y - p;
        p = ap_coef * e;
        y = p + q;
        q = e;
      }
    }
    out[output] = x + y;
  }
  ap_state_ = state;
}

LowBand::Sums LowBand::half_band() {
  for (int m = 0; m < 8; ++m) hb_odd_[12 + m] = dec_out_[2 * m + 1];
  std::array<float, 8> hb_out;
  for (int m = 0; m < 8; ++m) {
    const auto pair = [&](int delay) { return hb_odd_[12 + m - delay] + hb_odd_[m + delay]; };
    hb_out[m] = 0.5f * hb_even_[m] - 0.017419f * pair(0) + 0.012071f * pair(1) - 0.017694f * pair(2) +
                0.025629f * pair(3) - 0.037543f * pair(4) + (0.0578f + 0.317103f) * pair(5) - 0.102506f * pair(6);
  }
  for (int m = 0; m < 8; ++m) hb_even_[m] = dec_out_[2 * m];
  std::shift_left(hb_odd_.begin(), hb_odd_.end(), 8);
  for (float& state : ap_state_) state = settled(state);

  Sums sums;
  for (const float value : hb_out) {
    sums.plain += value;
    sums.magnitudes += std::abs(value);
  }
  return sums;
}

// Without a branch on the sign, which noise would make unpredictable.
WaveformStats::Side WaveformStats::Side::of(const Block& deviations, float sign) {
  using Double4 = double __attribute__((vector_size(32)));
  Float4 largest{};
  decltype(largest > 0) counts{};
  Double4 sums{};
#pragma GCC unroll 4
  for (int i = 0; i < block_frames; i += 4) {
    const Float4 magnitudes = max4(sign * load4(&deviations[i]), Float4{});
    largest = max4(largest, magnitudes);
    counts -= magnitudes > 0;
    const Double4 squares = __builtin_convertvector(magnitudes * magnitudes, Double4), fourth = squares * squares;
    sums += fourth * fourth;
  }
  return {max_of(largest), counts[0] + counts[1] + counts[2] + counts[3], (sums[0] + sums[2]) + (sums[1] + sums[3])};
}

void WaveformStats::Side::merge(const Side& other) {
  max = std::max(max, other.max);
  count += other.count;
  sum8 += other.sum8;
}

double WaveformStats::Side::flatness(const char* metric) const {
  if (count == 0) return 0;
  const double square = double{max} * max, measure = std::sqrt(sum8 / count) / (square * square);
  prbmtrcs_enqueue_data_point(metric, measure);
  return measure;
}

void WaveformStats::Record::merge(const Record& other) {
  positive.merge(other.positive);
  negative.merge(other.negative);
  low_band.plain += other.low_band.plain;
  low_band.magnitudes += other.low_band.magnitudes;
}

void WaveformStats::init(std::string_view token) {
  const auto name = [&](std::string_view prefix) {
    MetricName text{};
    token.copy(&text[prefix.copy(text.data(), prefix.size())], 5);
    return text;
  };
  positive_metric_ = name("gtzn8.");
  negative_metric_ = name("ltzn8.");
  dc_metric_ = name("dc.");
  low_band_.clear_filters();
  record_cur_ = 31;
  dc_count_ = dc_group_ = 0;
  dc_wait_ = 255;
}

void WaveformStats::block(const float* first_sample, std::size_t stride) {
  Record& record = records_[record_cur_];
  if (record_blocks_ == 0) record = {.dc = dc_};
  dc_tick_ = !dc_tick_;
  if (!dc_tick_) sample_dc(record.dc);

  const Block samples = block_at(first_sample, stride);
  Block deviations;
  for (std::size_t i = 0; i < samples.size(); ++i) deviations[i] = samples[i] - record.dc;
  record.merge({.positive = Side::of(deviations, 1),
                .negative = Side::of(deviations, -1),
                .low_band = low_band_.add(samples, record.dc)});

  const Float4 a = load4(&deviations[0]), b = load4(&deviations[4]), c = load4(&deviations[8]),
               d = load4(&deviations[12]);
  const float smallest = min_of(min4(min4(a, b), min4(c, d))), largest = max_of(max4(max4(a, b), max4(c, d)));
  track_dc((double{sum_of((a + b) + (c + d))} - smallest - largest) * (1.0 / 14));

  if (++record_blocks_ == blocks_per_record) finish_record();
}

// One point for every 100 samples, in groups of 16, 15 ... 9, so that samples and means share one array.
void WaveformStats::sample_dc(float dc) {
  if (dc_wait_ > 0) {
    --dc_wait_;
    return;
  }
  const int index = dc_count_++ + dc_group_;
  dc_values_[index] = dc;
  if (index < 15) return;
  dc_values_[dc_group_] = mean_of(&dc_values_[dc_group_], dc_values_.end());
  dc_count_ = 0;
  if (++dc_group_ < 8) return;
  prbmtrcs_enqueue_data_point(dc_metric_.data(), mean_of(&dc_values_[0], &dc_values_[8]));
  dc_group_ = 0;
}

void WaveformStats::track_dc(double block_mean) {
  dc_mean_ += (block_mean - dc_mean_) / ++dc_mean_n_;
  if (dc_mean_n_ <= 600) return;
  dc_mean2_ += (dc_mean_ - dc_mean2_) / ++dc_mean2_n_;
  dc_mean_ = dc_mean_n_ = 0;
  if (dc_mean2_n_ <= 7) return;
  dc_ = settled(static_cast<float>(dc_ + 0.9921875 * dc_mean2_));
  dc_mean2_ = dc_mean2_n_ = 0;
}

// Afterwards the record of age 2 covers the two newest periods, and that of age 5 an older, wider span.
void WaveformStats::finish_record() {
  record_cur_ = index_of(records_.size() - 1);
  n_records_ = std::min(n_records_ + 1, max_records);
  record_blocks_ = 0;
  for (unsigned age = 1; age + 1 < n_records_; age += 3) {
    Record &newer = records_[index_of(age)], &older = records_[index_of(age + 1)];
    older.merge(newer);
    older.dc = (older.dc + newer.dc) / 2;
  }
}

bool WaveformStats::flat_top(float horizon) const {
  Record total;
  float duration = 0, step = 0.04f;
  for (unsigned age = 2; age < n_records_; age += 3, step *= 2) {
    if (std::abs(duration + step - horizon) > std::abs(duration - horizon)) break;
    total.merge(records_[index_of(age)]);
    duration += step;
  }
  const double above = total.positive.flatness(positive_metric_.data());
  const double below = total.negative.flatness(negative_metric_.data());
  return (above > 0.8 || below > 0.8) && std::abs(total.low_band.plain) > 0.2 * total.low_band.magnitudes;
}

}  // namespace analytics::spa::aad
