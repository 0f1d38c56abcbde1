#include "gst/rvs/timeline.h"

#include <fmt/core.h>

namespace gst::rvs {

std::string time_text(Time time) { return fmt::format("{}:{:02}:{:02}.{:09}", GST_TIME_ARGS(time)); }

void Timeline::begin_seek(const SeekData& seek) {
  seek_ = seek;
  start_position_ = seek.start;
  holds_ = false;
  trimming_ = true;
  first_key_frame_ = no_time;
  early_frames_ = 0;
}

void Timeline::move_stop(Time stop, Time utc_stop) {
  if (!seek_) seek_.emplace();
  seek_->stop = stop;
  seek_->utc_stop = utc_stop;
  output_.stop = std::max(stop, output_.start);
  stop_moved_ = holds_;
}

void Timeline::begin_file(const SegmentData& file, Time base) {
  goes_on_ = holds_ = holds_ && file.recording_id == recording_id_ && file.stream_time <= file_stop_;
  recording_id_ = file.recording_id;
  base_ = base;
  file_stop_ = file.stream_stop();
}

Time Timeline::running(Time stream_time) const {
  const Time since_start = minus(stream_time, start_position_);
  return rate() == 1 ? since_start : Time(since_start / rate());
}

const GstSegment* Timeline::place(const GstSegment& demuxed) {
  demuxed_start_ = demuxed.start;
  time_ = demuxed.time + base_;
  if (holds_) return nullptr;

  const Time start = seek_ && seek_->accurate ? std::max(time_, start_position_) : time_;
  start_position_ = std::min(start_position_, start);
  output_ = demuxed;
  output_.start = output_.time = output_.position = start;
  output_.stop = std::max(stop(), start);
  output_.rate = rate();
  output_.base = running(start);
  output_.duration = end() == no_time ? no_time : minus(end(), start);
  holds_ = true;
  stop_moved_ = false;
  return &output_;
}

Timeline::Verdict Timeline::judge(Time pts, Time dts, bool key_frame) {
  if (pts == no_time) return Verdict::Pass;
  if (ends_in_file()) {
    // Frames that are shown before the stop may be stored behind one that is shown after it.
    constexpr Time reordering = 200 * GST_MSECOND;
    const Time decoded = !video_ || key_frame ? pts : dts != no_time ? dts : minus(pts, reordering);
    if (decoded >= stop()) return Verdict::BeyondStop;
  }
  if (!trimming_) return Verdict::Pass;

  const bool early = pts < output_.start;
  if (early && !(video_ && seek_->accurate)) return Verdict::Drop;
  if (video_ && first_key_frame_ == no_time && !key_frame) return Verdict::Drop;
  if (first_key_frame_ == no_time) first_key_frame_ = pts;
  if (early) return Verdict::PassAtStart;
  trimming_ = false;
  return Verdict::PassAsFirst;
}

std::optional<GstSegment> Timeline::tail() const {
  if (!seek_ || end() == no_time) return std::nullopt;
  const Time start = has_played() ? std::max(file_stop_, output_.time) : seek_->start;
  GstSegment tail;
  gst_segment_init(&tail, GST_FORMAT_TIME);
  tail.start = tail.time = tail.position = std::min(start, end());
  tail.stop = end();
  tail.duration = tail.stop - tail.start;
  tail.rate = rate();
  tail.base = running(tail.start);
  return tail;
}

}  // namespace gst::rvs
