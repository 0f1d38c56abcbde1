#include "gst/rvs/recording_services.h"

#include "gst/rvs/segment_chain.h"
#include "gst/rvs/service_texts.h"

namespace gst::rvs {

using glib_support::Body, glib_support::pack, glib_support::unpack;
using std::string;

namespace {

constexpr auto get_recording_group =
    methods::method("com.dizo.recording.RecordingManager1", "/com/dizo/recording/RecordingManager1",
                    "com.dizo.recording.RecordingManager1", "GetRecordingGroup");

// Each end that is given; the first error ends it.
template <class Convert>
Result<Interval> convert_ends(Interval interval, Convert convert) {
  for (Time* const end : {&interval.start, &interval.stop}) {
    const Result<Time> converted = *end == no_time ? no_time : convert(*end);
    if (!converted) return std::unexpected(converted.error());
    *end = *converted;
  }
  return interval;
}

}  // namespace

Body list_spans_arguments(const string& disk_id, const string& group_id, const string& after) {
  return pack(disk_id, std::vector{group_id}, after, "", "", "", std::uint32_t{1});
}

std::vector<TrackData> tracks_in(const Body& attributes) {
  return read_tracks(glib_support::Variant(g_variant_get_child_value(attributes.values.get(), 3)).get());
}

Result<glib_support::Object<GDBusConnection>> RecordingServices::bus() {
  const std::lock_guard lock(mutex_);
  if (!bus_ || g_dbus_connection_is_closed(bus_.get())) {
    auto connected = glib_support::private_bus(bus_type_);
    if (!connected) return connected;
    bus_ = std::move(*connected);
  }
  return glib_support::share(bus_.get());
}

Result<Body> RecordingServices::call_with(const glib_support::Method& method, const Body& arguments, const char* type) {
  const auto connection = bus();
  if (!connection) return std::unexpected(connection.error());
  return call_with_body(connection->get(), method, arguments, type);
}

template <class... Results, class... Arguments>
auto RecordingServices::call(const glib_support::Method& method, const Arguments&... arguments) {
  const string type = glib_support::BusValue<std::tuple<Results...>>::type();
  return unpack<Results...>(call_with(method, pack(arguments...), type.c_str()));
}

Result<Body> RecordingServices::span_attributes(const string& disk_id, const string& recording_id) {
  return call_with(methods::get_span_attributes, pack(disk_id, recording_id), methods::span_attributes_type);
}

Result<string> RecordingServices::find_disk(const string& group_id, const string& recording_id) {
  if (!recording_id.empty()) return call<string>(methods::search("GetSpanStorage"), recording_id);
  const auto group = call<std::tuple<string, string, string, string, std::uint64_t>>(get_recording_group, group_id);
  if (!group) return std::unexpected(group.error());
  return std::get<1>(*group);
}

std::shared_ptr<RecordingData> RecordingServices::create_recording_data(const string& disk_id, const string& group_id,
                                                                        const string& recording_id) {
  string first_id = recording_id;
  if (!group_id.empty()) {
    const auto spans =
        unpack<ListedSpans>(call_with(methods::list_spans, list_spans_arguments(disk_id, group_id, ""), "(a(ssss))"));
    if (!spans || spans->empty()) return nullptr;
    first_id = std::get<1>(spans->front());
  }
  const Result<Body> attributes = span_attributes(disk_id, first_id);
  if (!attributes) return nullptr;
  const auto [start, stop] = *unpack<string, string>(attributes);
  const Result<Span> first = read_span(first_id, start, stop);
  if (!first) return nullptr;

  Time duration = no_time;
  if (!group_id.empty()) {
    const auto milliseconds = call<std::uint64_t>(methods::search("GetGroupDuration"), disk_id, group_id);
    if (!milliseconds) return nullptr;
    duration = *milliseconds * GST_MSECOND;
  }
  return std::make_shared<RecordingData>(disk_id, group_id, *first, tracks_in(*attributes), duration);
}

std::unique_ptr<SegmentSearch> RecordingServices::get_segment(SegmentRequest request) {
  return search_segment(*this, std::move(request));
}

Result<Span> RecordingServices::seek_span_in_group(RecordingData& group, Time stream_time) {
  const std::uint64_t milliseconds = stream_time / GST_MSECOND;
  const auto found = call<string, string, string, std::uint64_t>(methods::search("SeekSpanInGroup"), group.disk_id,
                                                                 group.group_id, milliseconds);
  if (!found) return std::unexpected(found.error());
  const auto& [id, start, stop, into] = *found;
  Result<Span> span = read_span(id, start, stop);
  if (!span) return span;
  span->stream_offset = minus(milliseconds, into) * GST_MSECOND;
  if (!group.tracks.empty() && !group.track_name(group.tracks.front(), id)) {
    const Result<Body> attributes = span_attributes(group.disk_id, id);
    if (!attributes) return std::unexpected(attributes.error());
    group.add_aliases(tracks_in(*attributes));
  }
  return span;
}

Result<Time> RecordingServices::group_offset(const RecordingData& group, Time utc) {
  const Result<string> time = clocktime_to_iso8601(utc);
  if (!time) return std::unexpected(time.error());
  const auto milliseconds =
      call<std::uint64_t>(methods::search("GetGroupOffset"), group.disk_id, group.group_id, *time);
  if (!milliseconds) return milliseconds;
  return *milliseconds * GST_MSECOND;
}

Result<Span> RecordingServices::prepare_seek(RecordingData& recording, Time start) {
  if (const auto known = recording.find_at(start)) return *known;
  const Result<Span> span = seek_span_in_group(recording, start);
  if (span) recording.add_span(*span);
  return span;
}

Result<Interval> RecordingServices::stream_to_utc(RecordingData& recording, Interval interval) {
  return convert_ends(interval, [&](Time end) -> Result<Time> {
    const Result<Span> span = seek_span_in_group(recording, end);
    if (!span) return std::unexpected(span.error());
    return span->to_utc(end);
  });
}

Result<Interval> RecordingServices::utc_to_stream(RecordingData& recording, Interval interval) {
  return convert_ends(interval, [&](Time end) { return group_offset(recording, end); });
}

}  // namespace gst::rvs
