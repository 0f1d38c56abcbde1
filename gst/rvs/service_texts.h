// How the recording services write times and tracks.
#pragma once

#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "gst/rvs/recording_data.h"

namespace gst::rvs {

// ISO 8601 with a zone; the empty text is no time.
glib_support::Result<std::string> clocktime_to_iso8601(Time utc);
glib_support::Result<Time> iso8601_to_clocktime(const std::string& text);

glib_support::Result<Span> read_span(std::string id, const std::string& start, const std::string& stop);

// From a table a{s(saa{sv})}: a track for each set of attributes whose codec is known, in the table's order.
std::vector<TrackData> read_tracks(GVariant* table);

}  // namespace gst::rvs
