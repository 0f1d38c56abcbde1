// A track's turns; what happens on the demuxers' threads is in track_data_flow.cpp.
#include "gst/rvs/track.h"

#include "glib_support/log.h"
#include "gst/support/element.h"

namespace gst::rvs {

using glib_support::log_info;

const char* Track::demuxer_for(const TrackData& data) {
  if (!data.is_video() && data.media_prefix() != "audio/" && !data.media_type().starts_with("image/jpeg")) {
    log_info("Ignoring unknown rvs track with mime {}", data.media_type());
    return nullptr;
  }
  if (data.container == "matroska") return "matroskademux";
  if (data.container == "mp4" || data.container == "cmaf") return "qtdemux";
  log_info("Ignoring rvs container type '{}'", data.container);
  return nullptr;
}

Track::Track(Setting setting, const TrackData& data, const char* pad_template, const std::string& pad_name)
    : setting_(std::move(setting)),
      bin_(hold(setting_.bin)),
      data_(data),
      pad_(setting_.bin, pad_template, pad_name, setting_.stream_group, setting_.on_pad_ready, setting_.is_any_heard),
      linked_(glib_support::connect<void(GstPad*, GstPad*)>(pad_.get(), "linked",
                                                            std::bind_front(&Track::on_linked, this))),
      timeline_(setting_.recording->duration, data.is_video()) {}

bool Track::create_streams(const char* demuxer) {
  for (auto& stream : streams_)
    if (!(stream = MediaStream::create(bin_.get(), demuxer, data_, std::bind_front(&Track::on_pad, this))))
      return false;
  return true;
}

// Called in a turn, or under the mutex.
std::function<void(glib_support::Function)> Track::turns() {
  return [weak = weak_from_this(), era = era_](glib_support::Function step) {
    const std::shared_ptr<Track> track = weak.lock();
    if (!track) return;
    const StateLock turn(track->bin_.get());
    if (track->era_ == era) step();
  };
}

// Under the mutex. It takes the place of a step that hasn't run yet.
void Track::schedule(void (Track::*step)()) {
  timer_ = glib_support::after(std::chrono::milliseconds(1),
                               [this, step, in_turn = turns()] { in_turn([&] { (this->*step)(); }); });
}

void Track::set_state(State state) {
  const std::lock_guard lock(mutex_);
  state_ = state;
}

void Track::stop() {
  pad_.stop_task();
  {
    const std::lock_guard lock(mutex_);
    ++era_;
    state_ = State::Idle;
    demuxer_pad_ = nullptr;
    only_shows_ = false;
    timer_ = {};
  }
  search_.reset();
  for (const auto& stream : streams_)
    if (stream) stream->stop();
}

void Track::start() {
  if (const std::lock_guard lock(mutex_); state_ != State::Idle) return;
  set_state(State::Requested);
  bin_is_changing_ = true;
  request(setting_.recording->first.id, setting_.recording->first.start);
  bin_is_changing_ = false;
}

void Track::rewind() {
  stop();
  const std::lock_guard lock(mutex_);
  timeline_ = Timeline(setting_.recording->duration, data_.is_video());
  segment_ = {};
  expected_position_ = no_time;
  announce_time_ = true;
  discont_ = false;
}

void Track::dispose() {
  stop();
  pad_.remove();
  decltype(streams_) streams;
  const std::lock_guard lock(mutex_);
  streams.swap(streams_);  // they end after the lock
}

void Track::request(std::string recording_id, Time start) {
  const Time stop = timeline_.seek() && !only_shows_ ? timeline_.seek()->utc_stop : no_time;
  search_ = setting_.source->get_segment({*setting_.recording, data_, std::move(recording_id), start, stop, turns(),
                                          std::bind_front(&Track::on_segment, this)});
}

void Track::request_next() {
  if (const std::lock_guard lock(mutex_); state_ == State::Drained) state_ = State::Requested;
  request(segment_.recording_id, segment_.stop);
}

void Track::on_segment(Result<std::optional<SegmentData>> answer) {
  const auto warn = [&](const std::string& why) {
    post(bin_.get(), resource_failure(GST_RESOURCE_ERROR_READ, "get segment error: " + why), GST_MESSAGE_WARNING);
  };
  if (!answer) warn(answer.error().message);
  if (!answer || !*answer || (!only_shows_ && (*answer)->stream_time >= timeline_.stop())) return end();
  // The next request would bring it again, and so on for ever.
  if ((*answer)->recording_id == segment_.recording_id && (*answer)->stop <= segment_.stop) {
    warn("The segment doesn't end after the last one");
    return end();
  }

  streams_[1]->stop();
  base::FileDescriptor file = std::move((*answer)->file);
  {
    const std::lock_guard lock(mutex_);
    std::swap(streams_[0], streams_[1]);
    if (!segment_.recording_id.empty() && segment_.recording_id != (*answer)->recording_id) discont_ = true;
    segment_ = std::move(**answer);
    demuxer_pad_ = nullptr;
    state_ = state_ == State::SeekRequested ? State::SeekStarted : State::Started;
  }
  if (streams_[0]->play(std::move(file), bin_is_changing_)) return;
  streams_[0]->stop();
  warn("The segment can't be read");
  end();
}

void Track::end() {
  std::unique_lock lock(mutex_);
  if (timeline_.seek() && !pad_.is_shown() && !std::exchange(only_shows_, true)) {
    state_ = State::SeekRequested;
    segment_ = {};
    return schedule(&Track::request_sought);
  }
  const bool is_linked = gst_pad_is_linked(pad_.get());
  state_ = is_linked ? State::Ended : State::EndPending;
  expected_position_ = no_time;
  const std::optional<GstSegment> tail = timeline_.tail();
  lock.unlock();
  if (is_linked) return pad_.finish(tail, seqnum());
  if (!pad_.is_shown()) pad_.tell_ready();  // no file has anything of this track
}

void Track::stop_drained_stream() { streams_[1]->stop(); }

Time Track::base_of(const SegmentData& segment) const {
  // Fragments carry times from their recording's start; the other files begin at 0.
  return is_cmaf() ? setting_.recording->find(segment.recording_id).value_or(Span{}).stream_offset
                   : segment.stream_time;
}

// Seeking

void Track::begin_seek(const SeekData& seek) {
  const std::lock_guard lock(mutex_);
  expected_position_ = seek.start;
  timeline_.begin_seek(seek);
  state_ = State::SeekRequested;
  if (!announce_time_) discont_ = setting_.recording->is_group();
  segment_ = {};
  // The answers come to the caller's main context, which may be one that doesn't run.
  schedule(&Track::request_sought);
}

void Track::request_sought() {
  const SeekData& seek = *timeline_.seek();
  // Players wait for every pad, and only a file shows one: the first, where the seek's range has none.
  if (only_shows_) return request(setting_.recording->first.id, setting_.recording->first.start);
  request(seek.recording.id, seek.recording.to_utc(seek.start));
}

void Track::seek_demuxer() {
  const SeekData seek = timeline_.seek().value_or(SeekData{});
  int flags = GST_SEEK_FLAG_FLUSH;
  if (data_.is_video())
    flags |= GST_SEEK_FLAG_KEY_UNIT | GST_SEEK_FLAG_SNAP_BEFORE;
  else if (seek.accurate)
    flags |= GST_SEEK_FLAG_ACCURATE;
  // A segment that begins after the target is played from its start.
  const Time start = minus(seek.start, base_of(segment_));
  // It gets no stop, which may yet be moved.
  GstEvent* const event = gst_event_new_seek(seek.rate, GST_FORMAT_TIME, GstSeekFlags(flags), GST_SEEK_TYPE_SET, start,
                                             GST_SEEK_TYPE_NONE, no_time);
  GstElement* const demuxer = streams_[0]->demuxer();
  log_info("seek on {}:{} start={} stop={} flags={} {}", GST_OBJECT_NAME(demuxer), GST_OBJECT_NAME(demuxer_pad_),
           time_text(start), time_text(no_time), flags, is_cmaf() ? "cmaf" : "");
  set_state(State::SeekSent);
  // With a number of its own: a demuxer drops what it takes for the same seek.
  if (!gst_pad_send_event(demuxer_pad_, event))
    post(bin_.get(), resource_failure(GST_RESOURCE_ERROR_FAILED, "seek in demuxer failed to send seek event"));
}

void Track::move_stop(Time stop, Time utc_stop) {
  const std::lock_guard lock(mutex_);
  timeline_.move_stop(stop, utc_stop);
}

// Queries

Time Track::position() {
  std::unique_lock lock(mutex_);
  if (expected_position_ != no_time) return expected_position_;
  const Time start = timeline_.start_position(), base = timeline_.segment_base();
  lock.unlock();
  gint64 in_file = 0;
  const Element demuxer = pad_.demuxer();
  if (!demuxer || !gst_element_query_position(demuxer.get(), GST_FORMAT_TIME, &in_file) || in_file < 0) in_file = 0;
  return std::max(start, demuxer ? base + in_file : 0);
}

bool Track::query(GstQuery* query) {
  const Time duration = setting_.recording->duration;
  GstFormat format = GST_FORMAT_TIME;
  switch (GST_QUERY_TYPE(query)) {
    case GST_QUERY_POSITION:
      gst_query_parse_position(query, &format, nullptr);
      if (format == GST_FORMAT_TIME) gst_query_set_position(query, format, position());
      break;
    case GST_QUERY_DURATION:
      gst_query_parse_duration(query, &format, nullptr);
      if (format == GST_FORMAT_TIME) gst_query_set_duration(query, format, duration);
      break;
    case GST_QUERY_LATENCY:
      gst_query_set_latency(query, false, 0, no_time);
      break;
    case GST_QUERY_SEEKING:
      gst_query_parse_seeking(query, &format, nullptr, nullptr, nullptr);
      if (format == GST_FORMAT_TIME) gst_query_set_seeking(query, format, true, 0, duration);
      break;
    case GST_QUERY_SEGMENT: {
      gst_query_parse_segment(query, nullptr, &format, nullptr, nullptr);
      if (format != GST_FORMAT_TIME) break;
      const std::lock_guard lock(mutex_);
      gst_query_set_segment(query, timeline_.seek().value_or(SeekData{}).rate, format, timeline_.start_position(),
                            std::min(timeline_.stop(), duration));
      break;
    }
    case GST_QUERY_CAPS: {
      const Caps caps(gst_pad_get_current_caps(pad_.get()));
      if (!caps) return gst_pad_query_default(pad_.get(), GST_OBJECT_CAST(bin_.get()), query);
      GstCaps* filter;
      gst_query_parse_caps(query, &filter);
      const Caps allowed(filter ? gst_caps_intersect_full(filter, caps.get(), GST_CAPS_INTERSECT_FIRST)
                                : gst_caps_ref(caps.get()));
      gst_query_set_caps_result(query, allowed.get());
      break;
    }
    default:
      return gst_pad_query_default(pad_.get(), GST_OBJECT_CAST(bin_.get()), query);
  }
  return format == GST_FORMAT_TIME;
}

}  // namespace gst::rvs
