// Whether and how the recording is to end: a view of the atomic words in the parameters, through which the manager,
// signals, the memory control, the output and the recording thread all change it. Any thread may call. Every stop wakes
// the recording thread, also one that waits for a reader which has fallen silent.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "recorder/takebox_av/parameters.h"

namespace recorder {

class StopState {
 public:
  enum class Phase { Running, AfterPostDuration, Now, Aborting };

  explicit StopState(takebox_av_parameters& parameters) : parameters_(parameters) {}

  Phase phase() const;
  bool is_over() const;  // nothing more is to be recorded
  bool pre_buffering() const;
  // How long others may still hold the recording up; without a stop, as long as they like.
  std::optional<std::chrono::milliseconds> patience() const;

  // Requests. One that is no stricter than the present is ignored.
  void stop_with_post_duration();
  void stop_without_post_duration();
  void abort();
  void stop_for_output(std::uint32_t kind);  // the same three by their mode, without telling the output

  // The start signal, in its two steps. The first says whether there was pre-buffering to end.
  bool end_pre_buffering();
  void start();

  // These hold whatever the phase.
  void link_failed();
  void recording_failed();

  // The recording thread's.
  void count_down(std::int64_t recorded_us);
  void streams_ended();

 private:
  bool tighten(Phase phase);
  void set(Phase phase);
  void set_delay(Phase phase);
  void wake() const;
  void tell_output() const;

  takebox_av_parameters& parameters_;
};

}  // namespace recorder
