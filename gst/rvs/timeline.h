// Places one track's segment files, each with times of its own, on the stream's timeline, and cuts them to a seek.
// Downstream gets one segment for as long as nothing is missing: at a new one decoders and resamplers begin anew. What
// goes out is stamped with its stream time, since players compare the time stamps of a recording's tracks.
// It only computes; its track guards it.
#pragma once

#include <utility>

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
  // Anything since the seek.
  bool has_played() const { return !trimming_; }
  // The seek's stop lies in the file that is played.
  bool ends_in_file() const { return stop() != no_time && stop() <= file_stop_; }

  // Takes the demuxer's segment. Returns the one that goes out in its place; null where the last one still holds.
  const GstSegment* place(const GstSegment& demuxed);
  // The segment that went out, once more after its stop has moved.
  const GstSegment* take_update() { return std::exchange(stop_moved_, false) ? &output_ : nullptr; }

  // A time stamp of the demuxer's as it goes out.
  Time stamp(Time demuxed) const { return demuxed == no_time ? no_time : minus(demuxed + time_, demuxed_start_); }
  // Of a file's first buffer: it goes on where the last file ended.
  bool take_continuation() { return std::exchange(goes_on_, false); }

  enum class Verdict {
    Pass,
    PassAsFirst,  // since the seek
    PassAtStart,  // needed to decode what follows: it goes out with an `early_stamp`, and no duration
    Drop,
    BeyondStop,
  };
  // By its times as they go out.
  Verdict judge(Time pts, Time dts, bool key_frame);
  Time start_stamp() const { return output_.start; }
  // Each is a nanosecond later: parsers take frames of one time for parts of one, and guess the others' times.
  Time early_stamp() { return output_.start + ++early_frames_; }
  Time first_key_frame() const { return first_key_frame_; }
  Time demuxed_start() const { return demuxed_start_; }

  // What is left of a seek's range when the track has no more files; none where a plain end serves.
  std::optional<GstSegment> tail() const;

 private:
  double rate() const { return seek_ ? seek_->rate : 1; }
  Time running(Time stream_time) const;
  Time end() const { return stop() != no_time ? stop() : duration_; }

  Time duration_;
  bool video_;
  std::optional<SeekData> seek_;
  Time start_position_ = 0, base_ = 0, file_stop_ = 0;
  std::string recording_id_;
  bool holds_ = false;       // the segment that went out, for this file too
  bool goes_on_ = false;     // until this file's first buffer
  bool stop_moved_ = false;  // since the segment went out
  bool trimming_ = false;    // until the first buffer at or after the seek's start
  Time first_key_frame_ = no_time;
  unsigned early_frames_ = 0;          // since the seek
  Time demuxed_start_ = 0, time_ = 0;  // of the demuxer's segment, and in the stream
  GstSegment output_{};
};

}  // namespace gst::rvs
