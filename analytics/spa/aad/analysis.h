// The audio thread's half of the adaptive detector: it gathers blocks of 512 frames for the waveform statistics and the
// follower, and keeps the events' data.
#pragma once

#include <string>

#include "analytics/spa/aad/rms_follower.h"
#include "analytics/spa/aad/settings.h"
#include "analytics/spa/aad/waveform_stats.h"
#include "analytics/spa/soundsense.h"
#include "base/owned.h"

namespace analytics::spa::aad {

// Any thread may read these.
struct EventData {
  std::atomic<float> level_db = NAN, effective_threshold_db = NAN;
  std::atomic<bool> detected = false;
};

// What tells the sources' metrics apart: "D0I12" for "AudioDevice0Input1.2".
std::string metric_token(std::string_view source_name);

class Analysis {
 public:
  explicit Analysis(EventData& events) : events_(events) {}

  // The only call that allocates. The others need it first, and then settings.
  void start(const spa_soundsense_audio_info& format);
  void apply(const aad_settings& settings, bool first_apply);

  // What begins while the device's own speaker plays is no sound; afterwards the background is learned anew.
  void ignore_speaker() { follower_->suppress(0.2); }
  void restart() { follower_->restart(); }
  void analyse(const spa_buffer& buffer);

 private:
  void read(const spa_data& data);
  void append(std::span<const std::byte> bytes);
  void analyse_block();
  void report();

  EventData& events_;
  std::uint32_t channels_ = 0, rate_ = 0;
  std::optional<RmsFollower> follower_;
  WaveformStats waveform_;
  base::Owned<float, free> audio_block_;
  std::size_t block_fill_ = 0;  // bytes, since a chunk may wrap in the middle of a frame

  std::uint64_t follower_fingerprint_ = 0;
  std::uint8_t applied_trigger_index_ = 0;
  std::int64_t applied_ignore_sound_ = 0;
  std::uint64_t report_interval_frames_ = 0, frames_since_report_ = 0;
  std::optional<bool> last_reported_;
};

}  // namespace analytics::spa::aad
