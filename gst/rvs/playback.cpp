#include "gst/rvs/playback.h"

#include <algorithm>
#include <fmt/core.h>
#include <utility>

#include "gst/support/element.h"

namespace gst::rvs {

bool Playback::set_up(const std::function<void(GstPad*)>& serve_pad) {
  const Track::Setting setting{bin_.get(),
                               source_,
                               recording_,
                               gst_util_group_id_next(),
                               [this] {
                                 if (--pending_pads_ > 0) return;
                                 gst_element_no_more_pads(bin_.get());
                                 all_announced_ = true;
                               },
                               [this] { return is_any_heard(); }};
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

bool Playback::is_any_heard() {
  return !all_announced_ || std::ranges::any_of(tracks_, [](const auto& track) { return track->pad().is_heard(); });
}

void Playback::start() {
  for (const auto& track : tracks_) {
    track->pad().set_active(true);
    track->start();
  }
}

void Playback::rewind() {
  last_seqnum_ = GST_SEQNUM_INVALID;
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
  if (stop_type == GST_SEEK_TYPE_SET && Time(stop) < recording_->duration) seek.stop = stop;

  if (start_type == GST_SEEK_TYPE_NONE) {
    seek.utc_stop = recording_->stream_to_utc(seek.stop);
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

  // The flush is over before this returns: a sink that flushes passes no seek on, and one that doesn't yet tells a
  // player of the old end. What holds one track up may be behind another one's pad, and so all of them flush first.
  for (const auto& track : tracks_) track->pad().start_flush(seek.seqnum);
  for (const auto& track : tracks_) track->stop();
  for (const auto& track : tracks_) track->pad().stop_flush(seek.seqnum);
  for (const auto& track : tracks_) track->begin_seek(seek);
  return true;
}

bool Playback::query(GstPad* pad, GstQuery* query) {
  const auto track = std::ranges::find(tracks_, pad, [](const auto& any) { return any->pad().get(); });
  return track != tracks_.end() && (*track)->query(query);
}

bool Playback::takes_error(GstObject* element) {
  return std::ranges::any_of(tracks_, [&](const auto& track) { return track->takes_error(element); });
}

}  // namespace gst::rvs
