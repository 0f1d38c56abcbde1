// Turns the packets of one track into a sequence of segments, each of which begins where the last one ended, and hands
// them to the output. Owned by the recording control; the recording thread's, but for media_size(). Times are
// microseconds. Failures are logged.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "recorder/takebox_av/segments/segment.h"
#include "recorder/takebox_av/segments/segment_limits.h"

struct takebox_av_data {
 public:
  struct MediaSize {
    std::uint64_t in_memory = 0, total = 0;
  };

  // Video is stream 0 where there is some. `stats` may be null.
  takebox_av_data(int stream_count, recorder::StreamSettings video, recorder::StreamSettings audio,
                  output_interface& output, media_stats_ops* stats, takebox_av_parameters& parameters);
  ~takebox_av_data();

  // `buffered`: how far the packet lies back, should it not tell its time.
  bool create_recording_entry(const AVPacket& first, std::int64_t buffered);
  void set_stop_callback(output_stop_callback callback, void* data);
  bool start_new_segment(AVPacket& first);
  recorder::SegmentEnd check_if_end_segment(const AVPacket& next) const;
  bool write_frame(AVPacket& packet, AVRational time_base);  // leaves the packet empty
  // Hands it over unless the recording is aborted or it has no header, and returns its duration. It lasts until the
  // frame that begins the next one is decoded, or else as long as stream 0, and the last one as long as any.
  std::optional<std::int64_t> end_current_segment(bool final, std::optional<std::int64_t> next = {});
  void end_recording();

  bool has_recording() const { return client_id_; }
  bool has_segment() const { return segment_name_.has_value(); }
  std::int64_t start_time() const { return start_time_; }  // of the open segment, else the end of the last one
  bool is_misdated(const AVPacket& next) const;            // too early: the clock was set forward since it began
  const char* encryption_type() const;

  // Of the segments that the output has not seen accepted, if it keeps count.
  std::optional<MediaSize> media_size() const;
  std::uint32_t active_segments() const;

  bool create_encryption_data();
  encryption_data*& encryption() { return encryption_; }

 private:
  void report_size(std::uint64_t bytes);

  const recorder::StreamSettings video_, audio_;
  output_interface& output_;
  media_stats_ops* const stats_;
  takebox_av_parameters& parameters_;
  encryption_data* encryption_ = nullptr;  // owned; a plain pointer, since the library's users may free it through one

  std::atomic<const char*> client_id_ = nullptr;  // the output's
  std::int64_t start_time_ = 0;
  std::optional<std::int64_t> clock_ahead_;  // of the packets' time, if the first one told it
  // In the packets' time.
  std::int64_t origin_ = 0;         // what is written as 0
  std::int64_t begin_ = 0;          // of the segment, at start_time_
  std::vector<std::int64_t> ends_;  // of what each stream has so far

  std::uint64_t segment_count_ = 0;
  std::vector<std::uint8_t> stage_;  // lent to each segment

  std::optional<std::string> segment_name_;
  std::unique_ptr<recorder::Segment> segment_;  // none if its header failed
};

namespace recorder {
using SegmentWriter = takebox_av_data;
}
