// What is played: a recording, or a group of them, with its tracks; and where its times lie.
//
// Stream time runs from 0 through all recordings of a group, without the gaps between them. UTC counts from 1970. Both
// are nanoseconds, and GST_CLOCK_TIME_NONE is no time. Any thread may use a record once it is built.
#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "gst/support/handles.h"

namespace gst::rvs {

using Time = GstClockTime;
inline constexpr Time no_time = GST_CLOCK_TIME_NONE;

// a - b, or 0.
constexpr Time minus(Time a, Time b) { return a > b ? a - b : 0; }

// Recordings with ids of the two kinds have different names for the same track.
enum class IdKind { Native, Other };
IdKind id_kind(std::string_view recording_id);

// One recording on the stream's timeline.
struct Span {
  std::string id;
  Time start = 0, stop = 0;  // UTC
  Time stream_offset = 0;
  std::string previous_id;  // where that is known

  Time length() const { return minus(stop, start); }
  bool holds(Time stream_time) const { return stream_time >= stream_offset && stream_time - stream_offset < length(); }
  Time to_stream(Time utc) const { return stream_offset + minus(utc, start); }
  Time to_utc(Time stream_time) const { return start + std::min(minus(stream_time, stream_offset), length()); }
};

struct TrackData {
  std::string name;  // in the first recording
  std::string container;
  Caps caps;

  std::string_view media_type() const;    // of what is encrypted, too
  std::string_view media_prefix() const;  // "video/", "image/", "audio/", or else "/"
  bool is_video() const { return media_prefix() == "video/"; }
};

class RecordingData {
 public:
  // Video tracks come first, the last of them foremost. Without a `duration` it is the first recording's length.
  RecordingData(std::string disk_id, std::string group_id, Span first, std::vector<TrackData> tracks,
                Time duration = no_time);

  const std::string disk_id, group_id;
  const Span first;
  const std::vector<TrackData> tracks;
  const Time duration;

  bool is_group() const { return !group_id.empty(); }
  bool matches(std::string_view disk, std::string_view group, std::string_view recording) const;

  // A group's further recordings, as they become known.
  void add_span(Span span);
  std::optional<Span> find(const std::string& id) const;
  std::optional<Span> find_next(const std::string& id) const;
  std::optional<Span> find_at(Time stream_time) const;  // a single recording holds every time

  // No time where the known recordings don't tell. A time in a gap is the start of the recording behind it.
  Time stream_to_utc(Time stream_time) const;
  Time utc_to_stream(Time utc) const;

  // `others` are the tracks of a recording of the other kind: each names the track that has its caps.
  void add_aliases(const std::vector<TrackData>& others);
  std::optional<std::string> track_name(const TrackData& track, const std::string& recording_id) const;

 private:
  template <class Wanted>
  std::optional<Span> find_if(Wanted wanted) const;

  mutable std::mutex mutex_;
  std::map<std::string, Span> spans_;
  std::map<const TrackData*, std::string> aliases_;
};

}  // namespace gst::rvs
