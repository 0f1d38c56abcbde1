// How a recording and its tracks are described to the media receiver. Free of state.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <tuple>
#include <vector>

#include "glib_support/bus_value.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

// Which of the recording's streams a track carries.
struct TrackContent {
  bool video, audio;
};
TrackContent all_streams(const takebox_av_parameters& parameters);

// A dictionary that keeps its order.
struct Attributes {
  std::vector<std::pair<std::string, std::string>> entries;
};

// With a "codecs" parameter as in RFC 6381.
std::string mime_type(const takebox_av_parameters& parameters, TrackContent content);
// What follows a token such as "avc1" there, if the stream's configuration tells.
std::optional<std::string> codec_suffix(const takebox_av_parameters& parameters, std::string_view token);

Attributes track_attributes(const takebox_av_parameters& parameters, TrackContent content);
// Times are microseconds since the epoch.
Attributes recording_attributes(const takebox_av_parameters& parameters, std::int64_t trigger_time, std::int64_t start,
                                const std::string& source);

// Client id, "1", MIME type, nominal duration of a segment, whether it is video with key frames, attributes.
using TrackDescription = std::tuple<std::string, std::string, std::string, std::int64_t, bool, Attributes>;
std::vector<TrackDescription> describe_tracks(const takebox_av_parameters& parameters);

}  // namespace recorder

template <>
struct glib_support::BusValue<recorder::Attributes> {
  static std::string type() { return "a{ss}"; }
  static GVariant* pack(Packing& packing, const recorder::Attributes& attributes);
};
