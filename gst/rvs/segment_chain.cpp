#include "gst/rvs/segment_chain.h"

#include "glib_support/log.h"
#include "gst/rvs/service_texts.h"

namespace gst::rvs {

using glib_support::Body, glib_support::Error, glib_support::pack, glib_support::unpack;
using std::string;

namespace {

constexpr auto get_segment = methods::method("com.dizo.RecordingPlayback1", "/com/dizo/RecordingPlayback1",
                                             "com.dizo.RecordingPlayback1.Playback1", "GetSegment");
constexpr const char* segment_not_found = "com.dizo.RecordingPlayback1.Error.SegmentNotFound";

// By the names under which they log.
constexpr const char *segment_step = "dbus_get_segment_call_finish", *track_step = "dbus_update_track_call_finish",
                     *next_step = "dbus_get_next_recording_call_finish";

class SegmentChain final : public SegmentSearch {
 public:
  SegmentChain(RecordingServices& services, SegmentRequest request)
      : services_(services), request_(std::move(request)), recording_(request_.recording) {}

  void ask() {
    if (const auto name = recording_.track_name(request_.track, request_.recording_id)) return ask_for_segment(*name);
    begin(methods::get_span_attributes, pack(recording_.disk_id, request_.recording_id), &SegmentChain::on_attributes);
  }

 private:
  void begin(const glib_support::Method& method, const Body& arguments, void (SegmentChain::*next)(Result<Body>)) {
    const auto bus = services_.bus();
    if (!bus) return fail(bus.error());
    call_ = begin_call_with_body(bus->get(), method, arguments, nullptr,
                                 [this, next, in_turn = request_.in_turn](Result<Body> reply) {
                                   in_turn([&] { (this->*next)(std::move(reply)); });
                                 });
  }

  void end() { request_.answer(std::nullopt); }
  void fail(const Error& error) { request_.answer(std::unexpected(error)); }
  void fail(GLogLevelFlags level, const char* step, const string& why) {
    glib_support::log_line(level, "rvsapi::{}: {}", fmt::make_format_args(step, why));
    fail({G_IO_ERROR, G_IO_ERROR_FAILED, why});
  }

  // Where it isn't, the request has been answered.
  bool usable(const Result<Body>& reply, const char* type, const char* step) {
    const bool fits = reply && g_variant_is_of_type(reply->values.get(), G_VARIANT_TYPE(type));
    if (!reply)
      fail(reply.error());
    else if (!fits)
      fail(G_LOG_LEVEL_CRITICAL, step, fmt::format("Expected '{}'", type));
    return fits;
  }

  void on_attributes(Result<Body> reply) {
    if (!usable(reply, methods::span_attributes_type, track_step)) return;
    recording_.add_aliases(tracks_in(*reply));
    if (const auto name = recording_.track_name(request_.track, request_.recording_id)) return ask_for_segment(*name);
    fail(G_LOG_LEVEL_WARNING, track_step,
         fmt::format("Missing container for '{}' in recording '{}'", request_.track.media_type(),
                     request_.recording_id));
  }

  void ask_for_segment(const string& track_name) {
    const Result<string> time = clocktime_to_iso8601(request_.start);
    if (!time) return fail(time.error());
    begin(get_segment, pack(recording_.disk_id, request_.recording_id, track_name, *time), &SegmentChain::on_segment);
  }

  void on_segment(Result<Body> reply) {
    if (!reply && remote_error_name(reply.error()) == segment_not_found) return walk_on();
    if (!usable(reply, "(hsst)", segment_step)) return;
    auto values = unpack<base::FileDescriptor, string, string>(reply);
    if (!values) return fail(values.error());
    auto& [file, start, stop] = *values;
    const Result<Span> times = read_span({}, start, stop);
    if (!times) return fail(times.error());
    request_.answer(SegmentData{request_.recording_id, times->start, times->stop,
                                recording_.find(request_.recording_id)->to_stream(times->start), std::move(file)});
  }

  void walk_on() {
    const Span current = *recording_.find(request_.recording_id);
    if (!recording_.is_group() || (request_.stop != no_time && current.stop >= request_.stop)) return end();
    if (const auto next = recording_.find_next(current.id)) return go_to(*next);
    // A recording without a stop is still being made, and the empty time would list the group's first one.
    if (current.stop == no_time) return end();
    const Result<string> after = clocktime_to_iso8601(current.stop);
    if (!after) return fail(after.error());
    begin(methods::list_spans, list_spans_arguments(recording_.disk_id, recording_.group_id, *after),
          &SegmentChain::on_next);
  }

  void on_next(Result<Body> reply) {
    if (!usable(reply, "(a(ssss))", next_step)) return;
    const ListedSpans listed = *unpack<ListedSpans>(reply);
    if (listed.empty()) return end();
    const auto& [ignored, id, start, stop] = listed.front();
    Result<Span> next = read_span(id, start, stop);
    if (!next) return fail(next.error());
    const Span previous = *recording_.find(request_.recording_id);
    // One without a length would follow itself for ever, and an earlier one would lead back here.
    if (id == previous.id || next->start < previous.start) return end();
    next->previous_id = previous.id;
    next->stream_offset = previous.to_stream(previous.stop);
    recording_.add_span(*next);
    if (request_.stop != no_time && request_.stop <= next->start) return end();
    go_to(*next);
  }

  void go_to(const Span& next) {
    request_.recording_id = next.id;
    request_.start = next.start;
    ask();
  }

  RecordingServices& services_;
  SegmentRequest request_;  // its recording is always a known one
  RecordingData& recording_;
  glib_support::PendingCall call_;
};

}  // namespace

std::unique_ptr<SegmentSearch> search_segment(RecordingServices& services, SegmentRequest request) {
  auto chain = std::make_unique<SegmentChain>(services, std::move(request));
  chain->ask();
  return chain;
}

}  // namespace gst::rvs
