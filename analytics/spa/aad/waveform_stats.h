// The shape of one channel's waveform: its DC offset, and whether it is flat-topped and lopsided, as clipped sound is.
// Used by the audio thread alone. Sends the metrics "gtzn8.", "ltzn8." and "dc.", each followed by a token.
#pragma once

#include <array>
#include <string_view>

#include "analytics/spa/aad/envelope.h"

namespace analytics::spa::aad {

// Low-pass filters the deviations from the offset down to a sixth of the rate.
class LowBand {
 public:
  struct Sums {
    double plain = 0, magnitudes = 0;
  };

  void clear_filters();
  // Every third block yields eight outputs, of which it gives the sums.
  Sums add(const Block& samples, float dc);

 private:
  void decimate(const float* samples, float dc, float* out);  // 24 samples into 8
  Sums half_band();

  std::array<float, 6> ap_state_{};
  std::array<float, 12 + 8> hb_odd_{};  // earlier samples, then those of this cycle
  std::array<float, 8> hb_even_{};      // those of the last cycle
  std::array<float, 2 * block_frames> held_{};
  std::array<float, 16> dec_out_{};
  int phase_ = 0;
};

class WaveformStats {
 public:
  // For a new stream. The offset and the records stay.
  void init(std::string_view token);
  void block(const float* first_sample, std::size_t stride);
  // Of about the last `horizon` seconds.
  bool flat_top(float horizon) const;

 private:
  // The deviations from the offset on one side of it.
  struct Side {
    float max = 0;
    int count = 0;
    double sum8 = 0;  // of the eighth powers

    static Side of(const Block& deviations, float sign);
    void merge(const Side& other);
    double flatness(const char* metric) const;  // 1 for a square wave, 0.52 for a sine
  };
  // Of 60 blocks, 20 ms, until it is merged with others.
  struct Record {
    float dc = 0;
    Side positive, negative;
    LowBand::Sums low_band;

    void merge(const Record& other);
  };
  using MetricName = std::array<char, 16>;

  void sample_dc(float dc);
  void track_dc(double block_mean);
  void finish_record();
  std::size_t index_of(unsigned age) const { return (record_cur_ + age) % records_.size(); }

  float dc_ = 0;
  double dc_mean_ = 0, dc_mean_n_ = 0, dc_mean2_ = 0, dc_mean2_n_ = 0;
  LowBand low_band_;

  std::array<Record, 32> records_{};
  unsigned record_cur_ = 31, record_blocks_ = 0, n_records_ = 0;

  std::array<float, 16> dc_values_{};  // the means of finished groups, then the samples of the current one
  int dc_count_ = 0, dc_group_ = 0, dc_wait_ = 255;
  bool dc_tick_ = false;
  MetricName positive_metric_{}, negative_metric_{}, dc_metric_{};
};

}  // namespace analytics::spa::aad
