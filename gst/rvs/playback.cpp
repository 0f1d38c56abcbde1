#include "gst/rvs/playback.h"

#include <algorithm>
#include <fmt/core.h>
#include <utility>

#include "gst/support/element.h"

namespace gst::rvs {

namespace {

// A pipeline hands a seek to one sink after the other, under its state lock. A sink that flushed already would refuse
// it, and the application would hear of a failure.
void wait_for_pipeline(GstElement* bin) {
  Element outermost = hold(bin);
  while (GstObject* const parent = gst_element_get_parent(outermost.get())) outermost.reset(GST_ELEMENT_CAST(parent));
  const StateLock passed(outermost.get());
}

}  // namespace

bool Playback::set_up(const std::function<void(GstPad*)>& serve_pad) {
  const Track::Setting setting{bin_.get(),
                               source_,
                               recording_,
                               gst_util_group_id_next(),
                               [this] { on_pad_ready(); },
                               [this] { return is_any_heard(); },
                               [this] { on_seek_prepared(); }};
  unsigned video_count = 0, audio_count = 0;
  for (const TrackData& data : recording_->tracks) {
    const char* const demuxer = Track::demuxer_for(data);
    if (!demuxer) continue;
    const bool audio = data.media_prefix() == "audio/";
    const std::string name = audio ? fmt::format("audio_{}", audio_count++) : fmt::format("video_{}", video_count++);
    tracks_.push_back(std::make_shared<Track>(setting, data, audio ? "audio_%u" : "video_%u", name));
    serve_pad(tracks_.back()->pad().get());
    if (!tracks_.back()->create_streams(demuxer)) return false;
  }
  pending_pads_ = tracks_.size();
  for (const auto& track : tracks_) track->start();
  return true;
}

void Playback::on_pad_ready() {
  if (--pending_pads_ > 0) return;
  gst_element_no_more_pads(bin_.get());
  if (is_any_heard()) return;
  for (const auto& track : tracks_) track->pad().let_go();
}

bool Playback::is_any_heard() {
  return pending_pads_ > 0 || std::ranges::any_of(tracks_, [](const auto& track) { return track->pad().is_heard(); });
}

void Playback::start() {
  for (const auto& track : tracks_) {
    track->pad().set_active(true);
    track->start();
  }
}

void Playback::rewind() {
  next_seek_.reset();
  flush_timer_ = {};
  last_seqnum_ = GST_SEQNUM_INVALID;
  flush_stop();
  for (const auto& track : tracks_) {
    track->rewind();
    track->pad().set_active(false);
  }
}

void Playback::dispose() {
  for (const auto& track : tracks_) track->dispose();
}

bool Playback::perform_seek(GstEvent* event) {
  SeekData seek{.seqnum = gst_event_get_seqnum(event)};
  if (seek.seqnum == last_seqnum_) return last_result_;

  GstFormat format;
  GstSeekFlags flags;
  GstSeekType start_type, stop_type;
  gint64 start, stop;
  gst_event_parse_seek(event, &seek.rate, &format, &flags, &start_type, &start, &stop_type, &stop);
  if (GST_STATE(bin_.get()) != GST_STATE_PAUSED || format != GST_FORMAT_TIME || !(flags & GST_SEEK_FLAG_FLUSH))
    return false;
  if (seek.rate <= 0) return false;  // segments are found forwards only
  seek.start = start;
  if (stop_type == GST_SEEK_TYPE_SET && Time(stop) <= recording_->duration) seek.stop = stop;

  if (start_type == GST_SEEK_TYPE_NONE) {
    seek.utc_stop = recording_->stream_to_utc(seek.stop);
    if (next_seek_) std::tie(next_seek_->stop, next_seek_->utc_stop) = std::pair(seek.stop, seek.utc_stop);
    for (const auto& track : tracks_) track->move_stop(seek.stop, seek.utc_stop);
    return true;
  }
  if (start_type == GST_SEEK_TYPE_END || seek.stop <= seek.start || seek.start > recording_->duration) return false;

  const Result<Span> holder = source_->prepare_seek(*recording_, seek.start);
  last_seqnum_ = seek.seqnum;
  last_result_ = holder.has_value();
  if (!holder) {
    const std::string& why = holder.error().message;
    post(bin_.get(),
         resource_failure(GST_RESOURCE_ERROR_FAILED, "Failed to seek", "Error: " + (why.empty() ? "(NULL)" : why)));
    return false;
  }
  seek.recording = *holder;
  seek.utc_stop = recording_->stream_to_utc(seek.stop);
  seek.accurate = tracks_.size() != 1 || recording_->tracks.front().container != "matroska";

  for (const auto& track : tracks_) track->expect_seek(seek.start);
  next_seek_ = seek;
  flush_timer_ = glib_support::after(std::chrono::milliseconds(1), [weak = weak_from_this()] {
    const std::shared_ptr<Playback> self = weak.lock();
    if (!self) return;
    wait_for_pipeline(self->bin_.get());
    const StateLock turn(self->bin_.get());
    if (const auto next = std::exchange(self->next_seek_, std::nullopt)) self->flush_start(*next);
  });
  return true;
}

// A seek that is under way is given up; its flush ends first, so that downstream sees whole pairs.
void Playback::flush_start(const SeekData& seek) {
  flush_stop();
  flushing_ = seek.seqnum;
  for (const auto& track : tracks_) track->pad().start_flush(seek.seqnum);
  for (const auto& track : tracks_) track->begin_seek(seek);
}

void Playback::flush_stop() {
  if (const auto seqnum = std::exchange(flushing_, std::nullopt))
    for (const auto& track : tracks_) track->pad().stop_flush(*seqnum);
}

void Playback::on_seek_prepared() {
  if (!flushing_ || next_seek_ || !std::ranges::all_of(tracks_, &Track::seek_prepared)) return;
  flush_stop();
  for (const auto& track : tracks_) track->complete_seek();
}

bool Playback::query(GstPad* pad, GstQuery* query) {
  const auto track = std::ranges::find(tracks_, pad, [](const auto& any) { return any->pad().get(); });
  return track != tracks_.end() && (*track)->query(query);
}

bool Playback::takes_error(GstObject* element) {
  return std::ranges::any_of(tracks_, [&](const auto& track) { return track->takes_error(element); });
}

}  // namespace gst::rvs
