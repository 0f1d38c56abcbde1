// Places one track's segment files, each with times of its own, on the stream's timeline, and cuts them to a seek.
// It only computes; its track guards it.
#pragma once

#include "gst/rvs/recording_source.h"

namespace gst::rvs {

// For log lines: 0:01:02.500000000
std::string time_text(Time time);

struct SeekData {
  guint32 seqnum = GST_SEQNUM_INVALID;
  double rate = 1;
  Time start = 0, stop = no_time;  // stream time
  Time utc_stop = no_time;         // where that is known
  Span recording;                  // that holds the start
  bool accurate = true;            // else it may begin at the key frame before the start
};

class Timeline {
 public:
  Timeline(Time duration, bool video) : duration_(duration), video_(video) {}

  // Stream time that plays at running time 0.
  Time start_position() const { return start_position_; }
  Time segment_base() const { return base_; }
  const std::optional<SeekData>& seek() const { return seek_; }
  Time stop() const { return seek_ ? seek_->stop : no_time; }

  void begin_seek(const SeekData& seek);
  void move_stop(Time stop, Time utc_stop);

  // `base` is the stream time that the demuxer's time 0 stands for.
  void begin_file(const SegmentData& file, Time base);
  // The seek's stop lies in the file that is played.
  bool ends_in_file() const { return stop() != no_time && stop() <= file_stop_; }

  // The demuxer's segment as it goes out.
  const GstSegment& place(const GstSegment& demuxed);

  enum class Verdict {
    Pass,
    PassAsFirst,  // since the seek
    PassAtStart,  // needed to decode what follows: it goes out with `start_stamp`, and no duration
    Drop,
    BeyondStop,
  };
  Verdict judge(Time pts, Time dts, bool key_frame);
  Time start_stamp() const { return output_.start; }
  Time first_key_frame() const { return first_key_frame_; }
  Time demuxed_start() const { return demuxed_.start; }

  // What is left of a seek's range when the track has no more files; none where a plain end serves.
  std::optional<GstSegment> tail() const;

 private:
  double rate() const { return seek_ ? seek_->rate : 1; }
  Time running(Time stream_time) const;
  Time end() const { return stop() != no_time ? stop() : duration_; }
  Time in_file(Time stream_time) const { return minus(demuxed_.start + minus(stream_time, base_), demuxed_.time); }

  Time duration_;
  bool video_;
  std::optional<SeekData> seek_;
  Time start_position_ = 0, base_ = 0, file_stop_ = 0;
  bool played_ = false;    // anything since the seek
  bool trimming_ = false;  // until the first buffer at or after the seek's start
  Time first_key_frame_ = no_time;
  GstSegment demuxed_{}, output_{};
};

}  // namespace gst::rvs
