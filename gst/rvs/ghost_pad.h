// A track's source pad on the bin, which shows the pad of one demuxer after another. Any thread may call it, without
// holding a lock that a streaming thread takes.
#pragma once

#include <functional>
#include <optional>

#include "gst/support/handles.h"

namespace gst::rvs {

class GhostPad {
 public:
  // `group` is the same for all of the bin's pads: a player waits until each has a stream of that group.
  // `on_ready` is called when it has been added to the bin, which is when it is first linked.
  GhostPad(GstElement* bin, const char* template_name, const std::string& name, guint group,
           std::function<void()> on_ready);
  GhostPad(const GhostPad&) = delete;

  GstPad* get() const { return pad_.get(); }
  Element demuxer() const;  // whose pad it shows, if any
  // In place of every demuxer's own, or each file would be a new stream. A pad sends the same event on only once.
  GstEvent* stream_start() const { return gst_event_ref(stream_start_.get()); }

  bool set_target(GstPad* demuxer_pad);
  void set_active(bool active);
  void remove();  // from the bin, for good

  void start_flush(guint32 seqnum);
  void stop_flush(guint32 seqnum);

  // Tells downstream the UTC time of the segment that follows; false where nobody listens yet.
  bool send_time_reference(GstClockTime utc, bool discont);

  // Ends the track from a task of its own, since a sink holds up whoever brings it the end. A `tail` is sent as a gap.
  void finish(const std::optional<GstSegment>& tail, bool with_eos, guint32 seqnum);

 private:
  bool added() const { return gst_object_has_as_parent(GST_OBJECT_CAST(get()), GST_OBJECT_CAST(bin_)); }
  void send_inside(GstEvent* event, guint32 seqnum);

  GstElement* bin_;
  Pad pad_;
  Event stream_start_;
  std::function<void()> on_ready_;
};

// Where there is one: what a seek causes carries its number.
GstEvent* with_seqnum(GstEvent* event, guint32 seqnum);

}  // namespace gst::rvs
