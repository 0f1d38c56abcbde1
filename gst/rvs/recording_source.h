// Where the demux bin gets its recording and the segments from.
#pragma once

#include <functional>
#include <memory>

#include "base/file_descriptor.h"
#include "glib_support/error.h"
#include "glib_support/source.h"
#include "gst/rvs/recording_data.h"

namespace gst::rvs {

using glib_support::Result;

// One stored file of one track.
struct SegmentData {
  std::string recording_id;
  Time start = 0, stop = 0;  // UTC
  Time stream_time = 0;      // of its start
  base::FileDescriptor file;

  Time stream_stop() const { return stream_time + minus(stop, start); }
};

// A track asks for its first segment that ends after `start`; in a group that may lie in a later recording.
struct SegmentRequest {
  RecordingData& recording;
  const TrackData& track;
  std::string recording_id;
  Time start, stop;  // UTC; no stop: to the end

  // Runs a later step of the search in the track's turn; not at all once the track has dropped the request.
  std::function<void(glib_support::Function)> in_turn;
  // Once, at once or in such a step. No segment: there is none.
  std::function<void(Result<std::optional<SegmentData>>)> answer;
};

// A search under way, which ends with its owner.
struct SegmentSearch {
  virtual ~SegmentSearch() = default;
};

struct Interval {
  Time start, stop;  // each may be none
};

// Any thread may call; all but `get_segment` wait for their answers.
class RecordingSource {
 public:
  virtual ~RecordingSource() = default;

  // One of the two ids is empty.
  virtual Result<std::string> find_disk(const std::string& group_id, const std::string& recording_id) = 0;
  // None where there is no such recording.
  virtual std::shared_ptr<RecordingData> create_recording_data(const std::string& disk_id, const std::string& group_id,
                                                               const std::string& recording_id) = 0;
  virtual std::unique_ptr<SegmentSearch> get_segment(SegmentRequest request) = 0;
  // The recording that holds a stream time.
  virtual Result<Span> prepare_seek(RecordingData& recording, Time start) = 0;
  // For what the known recordings don't tell.
  virtual Result<Interval> stream_to_utc(RecordingData& recording, Interval interval) = 0;
  virtual Result<Interval> utc_to_stream(RecordingData& recording, Interval interval) = 0;
};

}  // namespace gst::rvs
