// What a track does on its demuxers' threads.
#include "base/c_function.h"
#include "glib_support/log.h"
#include "gst/rvs/track.h"
#include "gst/support/element.h"

namespace gst::rvs {

namespace {

// The demuxer is told this in place of downstream's answer, and stops.
GstPadProbeReturn refuse_buffer(GstPadProbeInfo* info, GstFlowReturn answer) {
  gst_buffer_unref(GST_PAD_PROBE_INFO_BUFFER(info));
  GST_PAD_PROBE_INFO_FLOW_RETURN(info) = answer;
  return GST_PAD_PROBE_HANDLED;
}

}  // namespace

void Track::on_pad(GstElement* demuxer, GstPad* pad) {
  // A segment file may hold other tracks.
  const TrackData found{.caps = Caps(gst_pad_get_current_caps(pad))};
  if (found.media_prefix() != data_.media_prefix()) {
    gst_pad_add_probe(pad, GST_PAD_PROBE_TYPE_BUFFER, base::c_callback<&Track::on_other_track>, this, nullptr);
    return;
  }

  std::unique_lock lock(mutex_);
  if (demuxer_pad_ || (state_ != State::Started && state_ != State::SeekStarted) || demuxer != streams_[0]->demuxer())
    return;
  demuxer_pad_ = pad;
  gst_pad_add_probe(
      pad,
      GstPadProbeType(GST_PAD_PROBE_TYPE_BUFFER | GST_PAD_PROBE_TYPE_EVENT_DOWNSTREAM | GST_PAD_PROBE_TYPE_EVENT_FLUSH),
      base::c_callback<&Track::on_data>, this, nullptr);
  if (state_ == State::Started) {
    schedule(&Track::stop_drained_stream);
    link(pad, lock);
  } else if (!pad_.is_shown()) {
    lock.unlock();
    pad_.show(pad);
    lock.lock();
    if (!only_shows_ || state_ != State::SeekStarted) return;
    state_ = State::Ended;
    schedule(&Track::end);
  }
}

// All pads come before any data. A segment without a packet of this track has none for it, and is passed over.
GstPadProbeReturn Track::on_other_track(GstPad* pad, GstPadProbeInfo* info) {
  const std::lock_guard lock(mutex_);
  const bool started = state_ == State::Started || state_ == State::SeekStarted;
  if (!started || demuxer_pad_ || !streams_[0]->has(GST_OBJECT_PARENT(pad))) return GST_PAD_PROBE_REMOVE;
  state_ = state_ == State::Started ? State::Drained : State::SeekRequested;
  schedule(&Track::request_next);
  return refuse_buffer(info, GST_FLOW_FLUSHING);
}

void Track::link(GstPad* pad, std::unique_lock<std::mutex>& lock) {
  state_ = State::Linked;
  timeline_.begin_file(segment_, base_of(segment_));
  lock.unlock();
  if (pad_.set_target(pad)) {
    pad_.show(pad);
    lock.lock();
    if (state_ == State::Linked && !is_wanted()) state_ = State::SeekStarted;
    return;
  }
  const Element demuxer(gst_pad_get_parent_element(pad));
  post(demuxer.get(), resource_failure(GST_RESOURCE_ERROR_FAILED, "Failed to connect media stream",
                                       "Failed to connect demux_pad with ghost_pad"));
}

// A demuxer would end with an error. Instead it rests until somebody links the pad, who so misses nothing.
bool Track::is_wanted() { return gst_pad_is_linked(pad_.get()) || !setting_.is_any_heard(); }

void Track::on_linked(GstPad*, GstPad*) {
  const std::lock_guard lock(mutex_);
  if (state_ == State::Unwanted) go_on();
  if (state_ == State::EndPending) schedule(&Track::end);
}

void Track::go_on() {
  state_ = State::SeekPending;
  schedule(&Track::seek_demuxer);
}

GstPadProbeReturn Track::on_data(GstPad* pad, GstPadProbeInfo* info) {
  const bool is_buffer = GST_PAD_PROBE_INFO_TYPE(info) & GST_PAD_PROBE_TYPE_BUFFER;
  const GstEventType type = is_buffer ? GST_EVENT_UNKNOWN : GST_EVENT_TYPE(GST_PAD_PROBE_INFO_EVENT(info));
  const bool is_flush = type == GST_EVENT_FLUSH_START || type == GST_EVENT_FLUSH_STOP;

  std::unique_lock lock(mutex_);
  if (pad == demuxer_pad_) {
    if (state_ == State::Linked && !is_flush) return is_buffer ? on_buffer(pad, info, lock) : on_event(info, lock);
    if (state_ == State::SeekStarted && (is_buffer || type == GST_EVENT_EOS)) {
      state_ = State::Unwanted;
      if (is_wanted()) go_on();
    } else if (state_ == State::SeekSent && type == GST_EVENT_FLUSH_STOP) {
      expected_position_ = no_time;
      link(pad, lock);  // the events that were held back follow the link
    }
  }
  return is_buffer ? refuse_buffer(info, GST_FLOW_FLUSHING) : GST_PAD_PROBE_DROP;
}

GstPadProbeReturn Track::on_buffer(GstPad* pad, GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock) {
  GstBuffer* const buffer = gst_buffer_make_writable(GST_PAD_PROBE_INFO_BUFFER(info));
  GST_PAD_PROBE_INFO_DATA(info) = buffer;
  GST_BUFFER_PTS(buffer) = timeline_.stamp(GST_BUFFER_PTS(buffer));
  GST_BUFFER_DTS(buffer) = timeline_.stamp(GST_BUFFER_DTS(buffer));
  if (timeline_.take_continuation()) GST_BUFFER_FLAG_UNSET(buffer, GST_BUFFER_FLAG_DISCONT);
  if (const GstSegment* const update = timeline_.take_update()) {
    GstEvent* const event = with_seqnum(gst_event_new_segment(update), seqnum());
    lock.unlock();
    gst_pad_push_event(pad_.get(), event);
    lock.lock();
  }
  switch (timeline_.judge(GST_BUFFER_PTS(buffer), GST_BUFFER_DTS(buffer),
                          !GST_BUFFER_FLAG_IS_SET(buffer, GST_BUFFER_FLAG_DELTA_UNIT))) {
    case Timeline::Verdict::Pass:
      break;
    case Timeline::Verdict::PassAsFirst: {
      const Time first = timeline_.first_key_frame(), start = timeline_.start_stamp(),
                 demuxed = timeline_.demuxed_start();
      lock.unlock();
      glib_support::log_info("First seek buffer on {}:{} at {} start {} demux start {}",
                             GST_OBJECT_NAME(GST_OBJECT_PARENT(pad)), GST_OBJECT_NAME(pad), time_text(first),
                             time_text(start), time_text(demuxed));
      break;
    }
    case Timeline::Verdict::PassAtStart:
      GST_BUFFER_PTS(buffer) = timeline_.early_stamp();
      GST_BUFFER_DTS(buffer) = GST_BUFFER_DURATION(buffer) = no_time;
      break;
    case Timeline::Verdict::Drop:
      return GST_PAD_PROBE_DROP;
    case Timeline::Verdict::BeyondStop:
      return refuse_buffer(info, GST_FLOW_EOS);
  }
  return GST_PAD_PROBE_OK;
}

GstPadProbeReturn Track::on_event(GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock) {
  GstEvent* const event = GST_PAD_PROBE_INFO_EVENT(info);
  const auto replace_by = [&](GstEvent* other) {
    GST_PAD_PROBE_INFO_DATA(info) = other;
    gst_event_unref(event);
    return GST_PAD_PROBE_OK;
  };
  switch (GST_EVENT_TYPE(event)) {
    case GST_EVENT_STREAM_START:
      return replace_by(pad_.stream_start());
    case GST_EVENT_SEGMENT:
      return on_demuxed_segment(info, lock);
    case GST_EVENT_GAP: {
      Time start, duration;
      gst_event_parse_gap(event, &start, &duration);
      return replace_by(gst_event_new_gap(timeline_.stamp(start), duration));
    }
    case GST_EVENT_EOS:
      // Players wait for something before the end, which a track without data in a seek's range gets as its tail.
      if (timeline_.ends_in_file() && timeline_.has_played()) {
        state_ = State::Ended;
        GST_PAD_PROBE_INFO_DATA(info) = with_seqnum(event, seqnum());
        return GST_PAD_PROBE_OK;
      }
      state_ = State::Drained;
      schedule(&Track::request_next);
      return GST_PAD_PROBE_DROP;
    default:
      return GST_PAD_PROBE_OK;
  }
}

GstPadProbeReturn Track::on_demuxed_segment(GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock) {
  GstEvent* const event = GST_PAD_PROBE_INFO_EVENT(info);
  const GstSegment* demuxed;
  gst_event_parse_segment(event, &demuxed);
  if (demuxed->format != GST_FORMAT_TIME) return GST_PAD_PROBE_DROP;
  const GstSegment* const placed = timeline_.place(*demuxed);
  gst_event_unref(event);
  if (!placed) return GST_PAD_PROBE_HANDLED;
  GST_PAD_PROBE_INFO_DATA(info) = with_seqnum(gst_event_new_segment(placed), seqnum());

  if (!announce_time_ && !discont_) return GST_PAD_PROBE_OK;
  const Time utc = segment_.start;
  const bool discont = discont_;
  lock.unlock();
  if (!pad_.send_time_reference(utc, discont)) return GST_PAD_PROBE_OK;
  lock.lock();
  announce_time_ = discont_ = false;
  return GST_PAD_PROBE_OK;
}

bool Track::takes_error(GstObject* element) {
  const std::lock_guard lock(mutex_);
  if (!streams_[0] || !streams_[0]->has(element)) return false;
  // One that is stopped while it reads a header takes the file for broken.
  if (state_ == State::Idle) return true;
  // After a seek no end follows from a demuxer that fails before its first data.
  if (state_ == State::SeekStarted) {
    state_ = State::Ended;
    schedule(&Track::end);
  }
  return false;
}

}  // namespace gst::rvs
