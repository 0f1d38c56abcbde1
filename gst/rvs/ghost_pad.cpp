#include "gst/rvs/ghost_pad.h"

#include <utility>
#include <vector>

#include "glib_support/handles.h"

namespace gst::rvs {

namespace {

constexpr GstClockTime ntp_epoch_before_unix = 2208988800 * GST_SECOND;

struct Tail {
  GstPad* pad;
  std::vector<Event> events;

  static void push(void* data) noexcept {
    Tail& tail = *static_cast<Tail*>(data);
    gst_pad_pause_task(tail.pad);
    for (Event& event : std::exchange(tail.events, {})) gst_pad_push_event(tail.pad, event.release());
  }
};

}  // namespace

GstEvent* with_seqnum(GstEvent* event, guint32 seqnum) {
  if (seqnum == GST_SEQNUM_INVALID) return event;
  event = gst_event_make_writable(event);
  gst_event_set_seqnum(event, seqnum);
  return event;
}

GhostPad::GhostPad(GstElement* bin, const char* template_name, const std::string& name, guint group,
                   std::function<void()> on_ready, std::function<bool()> is_any_heard)
    : bin_(bin),
      pad_(share(
          gst_ghost_pad_new_no_target_from_template(name.c_str(), gst_element_get_pad_template(bin, template_name)))),
      on_ready_(std::move(on_ready)),
      is_any_heard_(std::move(is_any_heard)) {
  const glib_support::Text id(gst_pad_create_stream_id(get(), bin, name.c_str()));
  stream_start_.reset(gst_event_new_stream_start(id.get()));
  gst_event_set_group_id(stream_start_.get(), group);
  gst_pad_set_element_private(inside().get(), this);
  gst_pad_set_chain_function(inside().get(), [](GstPad* inside, GstObject*, GstBuffer* buffer) noexcept {
    return static_cast<GhostPad*>(gst_pad_get_element_private(inside))->pass_on(inside, buffer);
  });
}

void GhostPad::remove() {
  set_active(false);
  if (is_shown()) gst_element_remove_pad(bin_, get());
}

Element GhostPad::demuxer() const {
  const Pad target(gst_ghost_pad_get_target(GST_GHOST_PAD_CAST(get())));
  return Element(target ? gst_pad_get_parent_element(target.get()) : nullptr);
}

bool GhostPad::set_target(GstPad* demuxer_pad) {
  return gst_ghost_pad_set_target(GST_GHOST_PAD_CAST(get()), demuxer_pad);
}

void GhostPad::show(GstPad* demuxer_pad) {
  if (is_shown()) return;
  // The demuxer's events follow the link with its next data; whoever hears of the new pad wants its caps now.
  const Event caps(gst_pad_get_sticky_event(demuxer_pad, GST_EVENT_CAPS, 0));
  if (!caps) return;  // it is being stopped, and the next one shows the pad
  gst_pad_store_sticky_event(get(), stream_start_.get());
  gst_pad_store_sticky_event(get(), caps.get());
  gst_element_add_pad(bin_, get());
  tell_ready();
}

void GhostPad::tell_ready() {
  if (const auto on_ready = std::exchange(on_ready_, nullptr)) on_ready();
}

// A demuxer ends when nobody wants what it has. Each track has its own, so that is no error beside one that is heard.
GstFlowReturn GhostPad::pass_on(GstPad* inside, GstBuffer* buffer) {
  const GstFlowReturn answer = gst_proxy_pad_chain_default(inside, GST_OBJECT_CAST(get()), buffer);
  refused_ = answer == GST_FLOW_NOT_LINKED;
  return refused_ && is_any_heard_() ? GST_FLOW_OK : answer;
}

void GhostPad::start_flush(guint32 seqnum) { send_inside(gst_event_new_flush_start(), seqnum); }

void GhostPad::stop_flush(guint32 seqnum) { send_inside(gst_event_new_flush_stop(true), seqnum); }

bool GhostPad::send_time_reference(GstClockTime utc, bool discont) {
  if (!gst_pad_is_linked(get())) return false;
  GstStructure* const reference =
      gst_structure_new("GstOnvifTimestamp", "ntp-offset", G_TYPE_UINT64, guint64{utc + ntp_epoch_before_unix},
                        "discont", G_TYPE_BOOLEAN, gboolean{discont}, nullptr);
  gst_pad_push_event(get(), gst_event_new_custom(GST_EVENT_CUSTOM_DOWNSTREAM, reference));
  return true;
}

void GhostPad::finish(const std::optional<GstSegment>& gap, guint32 seqnum) {
  auto tail = std::make_unique<Tail>(get());
  const auto add = [&](GstEvent* event) { tail->events.emplace_back(with_seqnum(event, seqnum)); };
  if (gap) {
    // Decoders give out what they hold before a stream that begins; behind the gap it would come too late.
    add(gst_event_copy(stream_start_.get()));
    if (const Caps caps{gst_pad_get_current_caps(get())}) add(gst_event_new_caps(caps.get()));
    add(gst_event_new_segment(&*gap));
    add(gst_event_new_gap(gap->start, gap->duration));
  }
  add(gst_event_new_eos());
  stop_task();
  gst_pad_start_task(get(), Tail::push, tail.release(), [](void* data) { delete static_cast<Tail*>(data); });
}

}  // namespace gst::rvs
