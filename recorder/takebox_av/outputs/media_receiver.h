// The usual output: hands finished segments to the media receiver on the system bus, whose address is among the stream
// options. The recording thread leaves its work here and goes on; it waits only for the file of a new segment. One
// call at a time is under way, in this order, and its reply on the main loop makes the next:
//
//   CreateRecordingWith..., StartNewSpanWithTracks, AddSegment or AddSegmentFd for each segment, StopSpan,
//   StopRecording
//
// A call that fails aborts the recording.
#pragma once

#include <deque>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/file_descriptor.h"
#include "glib_support/bus.h"
#include "recorder/takebox_av/outputs/output.h"

namespace recorder {

class MediaReceiver final : public Output {
 public:
  // Sets the parameters' segment limits, separate_tracks and stats_mgr.
  static glib_support::Result<OwnedOutput> create(takebox_av_parameters& parameters);
  ~MediaReceiver() override;

  const takebox_av_parameters& parameters() const { return parameters_; }

 private:
  struct Address {
    std::string service, path, interface;
  };
  struct File {
    base::FileDescriptor descriptor;
    std::int32_t temp_file_id = -1;  // -1: a file in memory, which goes over as a descriptor
  };
  struct Track {
    std::optional<std::int64_t> start, stop;
    File file;  // of the open segment, as are the next two
    std::int64_t segment_start = 0;
    std::uint64_t segment_bytes = 0;
    std::uint64_t finished_bytes = 0;   // of the segments that have ended and not been answered
    std::uint32_t active_segments = 0;  // those, and the open one
    std::int32_t next_number = 0;
  };
  struct FinishedSegment {
    Track* track;
    std::string client_id, start, end;
    std::int32_t number;
    File file;
    std::uint64_t size;
  };
  enum class Step { CreateRecording, StartSpan, AddSegments, StopRecording, Done };

  MediaReceiver(takebox_av_parameters& parameters, Address address);

  glib_support::Result<const char*> begin_track(bool has_video, std::int64_t start) override;
  bool begin_segment(const char* client_id, std::int64_t start) override;
  int segment_descriptor(const char* client_id) override;
  void end_segment(const char* client_id, std::int64_t end) override;
  void end_track(const char* client_id, std::int64_t stop) override;
  bool is_ready_for_shutdown() override;
  void interrupt() override;

  Track& track_of(std::string_view client_id);
  std::optional<File> create_memory_file(std::int64_t start);
  std::optional<File> fetch_temp_file();
  // Keeps the reply's path, if it is one, and goes on with `next`; or logs that it could not do `what`.
  template <class Reply>
  void step_answered(const Reply& reply, const char* what, Step next, std::string* path = nullptr);
  void segment_answered(Track& track, std::uint64_t size, const glib_support::Result<bool>& key_frame_wanted);

  // With the lock held.
  void advance();
  void send_create_recording();
  void send_start_span();
  void send_segment(FinishedSegment segment);
  void send_stop_span();
  void send_stop_recording();
  void fail();

  const Address address_;
  const std::string recording_interface_, span_interface_;
  media_stats_ops stats_;

  std::mutex lock_;
  std::vector<Track> tracks_;  // "V1", then "A1"; the list itself never changes
  std::string source_;
  std::int64_t trigger_time_ = 0;
  std::string recording_path_, span_path_;
  std::deque<FinishedSegment> queue_;
  Step step_ = Step::CreateRecording;
  bool calling_ = false;
  bool failed_ = false;  // kept apart from the stop state, which a start message or a lost manager may change again
  glib_support::PendingCall call_;
  glib_support::Object<GCancellable> temp_file_call_;
};

}  // namespace recorder
