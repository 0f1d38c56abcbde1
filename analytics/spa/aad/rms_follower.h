// The adaptive detector: it follows a short-term and a long-term level, and detects a sound when the first stays far
// enough above the second. Used by the audio thread alone; only the constructor allocates.
#pragma once

#include <vector>

#include "analytics/spa/aad/candidates.h"
#include "analytics/spa/aad/envelope.h"

namespace analytics::spa::aad {

class RmsFollower {
 public:
  struct Levels {
    float long_term, short_term;
  };

  RmsFollower(int chcount, int rate);

  // In seconds, from 10 % to 90 % of a step. Restarts.
  void set_time_constants(float long_term, float short_term);
  void update_threshold(float thr_dB);
  void set_weighting(int index);                         // 0 is A, 1 is none; any other keeps the filter
  void set_hold(int blocks);                             // how long a sound must last to become a candidate
  void set_triggers(std::span<const Trigger> triggers);  // none: the default ones; others restart
  // What starts until then is never confirmed.
  void suppress(double seconds);
  // The next run only learns the background; half a second of warming up follows.
  void restart() { state_ = State::unprimed; }

  // Interleaved frames, a multiple of 16.
  void run(std::span<const float> samples);

  bool detected() const { return detected_; }
  const std::optional<Levels>& highest() const { return highest_; }  // since `clear_stats`; none while warming up
  void clear_stats() { highest_.reset(); }
  float thr_lin() const { return thr_lin_; }

 private:
  enum class State { warming_up, running, unprimed };

  struct Channel {
    Envelope envelope;
    Levels levels{};
    std::array<float, 1024> history{};  // the blocks' levels

    float& past(unsigned position, unsigned blocks) { return history[(position - blocks) % history.size()]; }
    void record(unsigned position, float level);
    void smooth(unsigned position, const Levels& alpha);
  };

  Block block_of(std::span<const float> samples, std::size_t first_frame, std::size_t channel) const;
  void prime(std::span<const float> samples);
  void warm_up_again();
  Levels combined_levels() const;
  void detect(float short_term);

  const int rate_;
  const float block_seconds_;
  std::vector<Channel> channels_;
  unsigned history_pos_ = 1023;

  float thr_lin_, thr_inv_;
  Levels alpha_;  // the smoothing per block
  int weighting_index_ = 0;
  bool a_weighted_ = true;
  int hold_ = 4;

  State state_ = State::unprimed;
  int warmup_ = 0;                         // frames
  float long_smooth_ = 0, long_comp_ = 0;  // the background, and what its sum has lost by rounding
  std::int64_t over_count_ = 0, under_count_ = 0, hold_countdown_ = 0;
  std::uint64_t block_number_ = 0, suppress_until_ = 0;
  Candidates candidates_;

  bool detected_ = false;
  std::optional<Levels> highest_;
};

}  // namespace analytics::spa::aad
