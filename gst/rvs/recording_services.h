// The device's services for stored recordings: search, playback and the recording manager.
#pragma once

#include "glib_support/bus.h"
#include "gst/rvs/recording_source.h"

namespace gst::rvs {

namespace methods {

constexpr glib_support::Method method(const char* service, const char* path, const char* interface, const char* name) {
  return {service, path, interface, name, std::chrono::seconds(15)};
}
constexpr auto search(const char* name) {
  return method("com.dizo.RecordingSearch1", "/com/dizo/RecordingSearch", "com.dizo.RecordingSearch1.Search", name);
}
constexpr auto search_1(const char* name) {
  return method("com.dizo.RecordingSearch1", "/com/dizo/RecordingSearch1", "com.dizo.RecordingSearch1.Search1", name);
}

inline constexpr auto list_spans = search_1("ListSpans"), get_span_attributes = search_1("GetSpanAttributes");
inline constexpr const char* span_attributes_type = "(sssa{s(saa{sv})})";

}  // namespace methods

// Of ListSpans: the group's first recording from this time on.
glib_support::Body list_spans_arguments(const std::string& disk_id, const std::string& group_id,
                                        const std::string& after);
using ListedSpans = std::vector<std::tuple<std::string, std::string, std::string, std::string>>;

// Of a reply to GetSpanAttributes.
std::vector<TrackData> tracks_in(const glib_support::Body& attributes);

class RecordingServices : public RecordingSource {
 public:
  explicit RecordingServices(bool use_system_bus)
      : bus_type_(use_system_bus ? G_BUS_TYPE_SYSTEM : G_BUS_TYPE_SESSION) {}

  Result<std::string> find_disk(const std::string& group_id, const std::string& recording_id) override;
  std::shared_ptr<RecordingData> create_recording_data(const std::string& disk_id, const std::string& group_id,
                                                       const std::string& recording_id) override;
  std::unique_ptr<SegmentSearch> get_segment(SegmentRequest request) override;
  Result<Span> prepare_seek(RecordingData& recording, Time start) override;
  Result<Interval> stream_to_utc(RecordingData& recording, Interval interval) override;
  Result<Interval> utc_to_stream(RecordingData& recording, Interval interval) override;

  // Connects when there is no connection, or no longer.
  Result<glib_support::Object<GDBusConnection>> bus();

 private:
  template <class... Results, class... Arguments>
  auto call(const glib_support::Method& method, const Arguments&... arguments);
  Result<glib_support::Body> call_with(const glib_support::Method& method, const glib_support::Body& arguments,
                                       const char* type);
  Result<glib_support::Body> span_attributes(const std::string& disk_id, const std::string& recording_id);
  Result<Span> seek_span_in_group(RecordingData& group, Time stream_time);
  Result<Time> group_offset(const RecordingData& group, Time utc);

  const GBusType bus_type_;
  std::mutex mutex_;
  glib_support::Object<GDBusConnection> bus_;
};

}  // namespace gst::rvs
