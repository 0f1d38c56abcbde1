// A track's source pad on the bin, which shows the pad of one demuxer after another. Any thread may call it, without
// holding a lock that a streaming thread takes.
#pragma once

#include <atomic>
#include <functional>
#include <optional>

#include "gst/support/handles.h"

namespace gst::rvs {

// Where there is one: what a seek causes carries its number.
GstEvent* with_seqnum(GstEvent* event, guint32 seqnum);

class GhostPad {
 public:
  // `group` is the same for all of the bin's pads: a player waits until each has a stream of that group.
  // `on_ready` is called once, when it has been added to the bin or won't be. Data that nobody takes are no error for
  // as long as `is_any_heard`.
  GhostPad(GstElement* bin, const char* template_name, const std::string& name, guint group,
           std::function<void()> on_ready, std::function<bool()> is_any_heard);
  GhostPad(const GhostPad&) = delete;

  GstPad* get() const { return pad_.get(); }
  Element demuxer() const;  // whose pad it shows, if any
  // In place of every demuxer's own, or each file would be a new stream. A pad sends the same event on only once.
  GstEvent* stream_start() const { return gst_event_ref(stream_start_.get()); }

  bool set_target(GstPad* demuxer_pad);
  // Adds it to the bin, once, with this pad's caps.
  void show(GstPad* demuxer_pad);
  void tell_ready();
  bool is_shown() const { return gst_object_has_as_parent(GST_OBJECT_CAST(get()), GST_OBJECT_CAST(bin_)); }
  // It is linked, and its data go on to somebody.
  bool is_heard() const { return gst_pad_is_linked(get()) && !refused_; }
  void set_active(bool active) { gst_pad_set_active(get(), active); }
  void remove();  // from the bin, for good

  void start_flush(guint32 seqnum);
  void stop_flush(guint32 seqnum);

  // Tells downstream the UTC time of the segment that follows; false where nobody listens yet.
  bool send_time_reference(GstClockTime utc, bool discont);

  // Ends the track from a task of its own, since a sink holds up whoever brings it the end. A `tail` is sent as a gap.
  void finish(const std::optional<GstSegment>& tail, guint32 seqnum);
  // Waits for that task. What holds it up may end only when all pads flush.
  void stop_task() { gst_pad_stop_task(get()); }

 private:
  Pad inside() const { return Pad(GST_PAD_CAST(gst_proxy_pad_get_internal(GST_PROXY_PAD(get())))); }
  void send_inside(GstEvent* event, guint32 seqnum) { gst_pad_send_event(inside().get(), with_seqnum(event, seqnum)); }
  GstFlowReturn pass_on(GstPad* inside, GstBuffer* buffer);

  GstElement* bin_;
  Pad pad_;
  Event stream_start_;
  std::function<void()> on_ready_;
  std::function<bool()> is_any_heard_;
  std::atomic<bool> refused_ = false;
};

}  // namespace gst::rvs
