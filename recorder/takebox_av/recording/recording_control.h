// The recording thread: it takes packets from the pre-buffer and drives the writers until the stop state or the end of
// a stream says otherwise, closes the recording, waits for the output, and has the main loop quit. Owned by the
// program.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "glib_support/worker.h"
#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/recording/statistics.h"
#include "recorder/takebox_av/segments/segment_writer.h"

struct recording_control {
 public:
  // On the main thread. From then on the main loop must run until it is quit: the output's replies arrive there.
  glib_support::Result<> start_recording(takebox_av_parameters& parameters);

  // The output has had a segment accepted. On any thread; it never waits for the recording thread.
  void segment_sent();

  // The thread's work, for one who has a thread.
  void run(takebox_av_parameters& parameters);

 private:
  void create_writers();
  void end();
  std::int64_t media_size();

  // These say whether the recording goes on.
  bool report_to_manager();
  bool send_statistics(std::int64_t media_size);
  bool pre_buffer();
  bool record_next_packet();
  bool record(AVPacket& packet);
  bool is_followed_by_next() const;
  bool create_recording(recorder::SegmentWriter& writer, const AVPacket& first);
  bool end_segments_before(const AVPacket& packet);

  void ask_for_key_frame(bool is_here);
  void trim_heap();
  recorder::StopState stop() const { return recorder::StopState(*parameters_); }

  takebox_av_parameters* parameters_ = nullptr;

  // The recording thread changes the list with the lock, and reads it without.
  std::mutex writers_lock_;
  std::vector<std::unique_ptr<recorder::SegmentWriter>> writers_;

  // The recording thread's own.
  int stream_count_ = 0;                          // those that have settings
  std::chrono::microseconds without_stream_0_{};  // of the post duration
  bool key_frame_needed_ = false, key_frame_requested_ = false;
  recorder::SegmentStatistics segments_;
  std::optional<std::chrono::steady_clock::time_point> last_statistics_;
  int passes_until_trim_ = 10'000;

  glib_support::Worker thread_;  // last, so that it is joined first
};

namespace recorder {
using RecordingControl = recording_control;
}
