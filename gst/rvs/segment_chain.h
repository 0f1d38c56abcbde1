// The search for one segment, without a wait: ask the playback service; where it has none, walk on to the group's next
// recording, learning on the way what the track is called there.
#pragma once

#include "gst/rvs/recording_services.h"

namespace gst::rvs {

std::unique_ptr<SegmentSearch> search_segment(RecordingServices& services, SegmentRequest request);

}  // namespace gst::rvs
