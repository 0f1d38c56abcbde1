// Turns single coughs into fits. Belongs to the detection thread, and outlives it.
#pragma once

#include <array>
#include <cstdint>

namespace analytics::spa::classify {

class CoughHistory {
 public:
  static constexpr int longest_fit = 10;

  // A cough was heard, in seconds since the epoch. True when it is the last of `coughs` within `duration`; the count
  // then starts afresh. Coughs count when they are three seconds apart.
  bool completes_fit(std::int64_t now, int coughs, int duration) {
    // A clock that was set back must neither stop the counting nor make old coughs recent.
    if (now < last_counted_) *this = {};
    if (now - last_counted_ <= 2) return false;
    last_counted_ = cough_times_[cough_pos_] = now;
    cough_pos_ = (cough_pos_ + 1) % longest_fit;
    const bool fit = now - cough_times_[(cough_pos_ + longest_fit - coughs) % longest_fit] <= duration;
    if (fit) cough_times_ = {};
    return fit;
  }

 private:
  std::int64_t last_counted_ = 0;
  std::array<std::int64_t, longest_fit> cough_times_{};
  int cough_pos_ = 0;
};

}  // namespace analytics::spa::classify
