// Plays one track: two media streams take turns, segment after segment, behind one ghost pad.
//
// Whatever starts or stops an element runs in a turn: under the bin's state lock, on the application's thread or from
// the default main context. The demuxers' threads never take that lock. They share `mutex_` with the turns, and nobody
// changes a state or pushes anything while holding it: decide under it, act after it.
#pragma once

#include <array>

#include "gst/rvs/ghost_pad.h"
#include "gst/rvs/media_stream.h"
#include "gst/rvs/timeline.h"

namespace gst::rvs {

// A further reference to the bin. A floating one stays the application's, which `share` would take from it.
inline Element hold(GstElement* bin) { return Element(GST_ELEMENT_CAST(gst_object_ref(bin))); }

class Track : public std::enable_shared_from_this<Track> {
 public:
  struct Setting {
    GstElement* bin;
    std::shared_ptr<RecordingSource> source;
    std::shared_ptr<RecordingData> recording;
    guint stream_group;
    std::function<void()> on_pad_ready;
    std::function<bool()> is_any_heard;
  };

  // The demuxer for a track; none, with a log line, for one that can't be played.
  static const char* demuxer_for(const TrackData& data);

  Track(Setting setting, const TrackData& data, const char* pad_template, const std::string& pad_name);
  GhostPad& pad() { return pad_; }

  // These are turns.
  bool create_streams(const char* demuxer);
  void start();  // from the recording's beginning, unless it has begun; the bin is on its way up
  void rewind();
  void dispose();

  // Waits for all that plays, while downstream flushes.
  void stop();
  // Behind a stop. The segment is fetched first, and then its demuxer moved.
  void begin_seek(const SeekData& seek);
  void move_stop(Time stop, Time utc_stop);

  // From any thread.
  bool query(GstQuery* query);
  bool takes_error(GstObject* element);  // then the application doesn't hear of it

 private:
  enum class State {
    Idle,
    Requested,
    Started,  // the demuxer runs, and has no pad yet
    Linked,
    Drained,  // the next segment is about to be asked for
    Ended,
    EndPending,  // until somebody links the pad
    SeekRequested,
    SeekStarted,  // the demuxer runs until it brings its first data, and so can seek
    Unwanted,     // it rests there, since another track's pad is linked and this one isn't
    SeekPending,
    SeekSent,  // until it has flushed
  };

  std::function<void(glib_support::Function)> turns();
  void schedule(void (Track::*step)());
  void set_state(State state);

  void request(std::string recording_id, Time start);
  void request_next();
  void request_sought();
  void on_segment(Result<std::optional<SegmentData>> answer);
  void end();
  void stop_drained_stream();
  void seek_demuxer();

  // On a demuxer's thread.
  void on_pad(GstElement* demuxer, GstPad* pad);
  GstPadProbeReturn on_other_track(GstPad* pad, GstPadProbeInfo* info);
  void link(GstPad* pad, std::unique_lock<std::mutex>& lock);
  bool is_wanted();
  void go_on();
  GstPadProbeReturn on_data(GstPad* pad, GstPadProbeInfo* info);
  GstPadProbeReturn on_buffer(GstPad* pad, GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock);
  GstPadProbeReturn on_event(GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock);
  GstPadProbeReturn on_demuxed_segment(GstPadProbeInfo* info, std::unique_lock<std::mutex>& lock);

  void on_linked(GstPad* pad, GstPad* peer);  // on any thread

  Time position();
  Time base_of(const SegmentData& segment) const;
  guint32 seqnum() const { return timeline_.seek() ? timeline_.seek()->seqnum : GST_SEQNUM_INVALID; }
  bool is_cmaf() const { return data_.container == "cmaf"; }

  const Setting setting_;
  const Element bin_;  // a turn that comes late still needs its lock
  const TrackData& data_;
  GhostPad pad_;
  const glib_support::SignalConnection linked_;
  std::unique_ptr<SegmentSearch> search_;
  bool bin_is_changing_ = false;

  std::mutex mutex_;  // for all below; what only turns change, they may read without it
  std::array<std::unique_ptr<MediaStream>, 2> streams_;  // the one whose turn it is, and its sibling
  unsigned era_ = 0;                                     // what was set off in an earlier one is void
  State state_ = State::Idle;
  SegmentData segment_;
  GstPad* demuxer_pad_ = nullptr;  // the first stream's, while that runs
  Timeline timeline_;
  Time expected_position_ = no_time;  // while a seek is under way
  bool only_shows_ = false;           // the file that is asked for: it lies outside the seek's range
  bool announce_time_ = true, discont_ = false;
  glib_support::Source timer_;
};

}  // namespace gst::rvs
