// The adaptive detector's settings, and their way from the control thread to the audio thread.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

#include "analytics/spa/aad/candidates.h"

namespace analytics::spa::aad {

struct aad_settings {
  float short_term, long_term;  // rise times in seconds
  float threshold;              // dB by which the short-term level must exceed the long-term one
  std::int32_t weighting_index;
  float report_interval;      // seconds
  std::int64_t ignore_sound;  // a token: each change makes the detector deaf for two seconds
  const char* preset_id;      // a static text
  std::uint8_t trigger_index;
  std::uint8_t hold_blocks;  // 0 means 4

  static aad_settings defaults();
  // An unknown id means "fast". The threshold and the token stay.
  void apply_preset(std::string_view id);

  std::span<const Trigger> triggers() const;  // none for the follower's own
  // Of what restarts the follower when it is set again; changes below half precision don't count.
  std::uint64_t follower_fingerprint() const;
};

std::uint16_t half_precision(float value);

class PublishedSettings {
 public:
  // The control thread.
  void publish(const aad_settings& settings);
  // The audio thread; it never waits. Nothing while the lock is taken, or, unless `again`, when there is nothing new.
  std::optional<aad_settings> pick_up(bool again);

 private:
  struct Snapshot {
    std::array<std::byte, sizeof(aad_settings)> bytes;  // as bytes, since the checksum covers the padding
    std::uint64_t generation, checksum;
  };

  std::mutex settings_mutex_;
  Snapshot published_{};
  std::atomic<std::uint64_t> settings_generation_ = 1;
  std::uint64_t applied_generation_ = 0;  // the audio thread's
};

}  // namespace analytics::spa::aad
