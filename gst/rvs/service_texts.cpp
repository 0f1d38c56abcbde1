#include "gst/rvs/service_texts.h"

#include <cstdio>
#include <gst/pbutils/codec-utils.h>

#include "glib_support/log.h"

namespace gst::rvs {

using glib_support::DateTime, glib_support::log_info, glib_support::Result, glib_support::Variant;

namespace {

std::unexpected<glib_support::Error> not_converted(const char* why) {
  return std::unexpected(glib_support::Error{G_CONVERT_ERROR, G_CONVERT_ERROR_FAILED, why});
}

Caps caps_of_codec(const char* codec) {
  Caps caps(*codec ? gst_codec_utils_caps_from_mime_codec(codec) : nullptr);
  if (caps && !gst_caps_is_empty(caps.get())) return caps;
  if (g_str_has_prefix(codec, "mp4a"))
    return Caps(gst_caps_new_simple("audio/mpeg", "mpegversion", G_TYPE_INT, 4, nullptr));
  if (g_str_has_prefix(codec, "mjpg")) return Caps(gst_caps_new_empty_simple("image/jpeg"));
  return nullptr;
}

void copy_numbers(GVariant* attributes, GstCaps* caps, std::initializer_list<const char*> keys) {
  const char* text;
  int number;
  if (g_variant_lookup(attributes, "channel", "&s", &text))
    gst_caps_set_simple(caps, "channel", G_TYPE_INT, int(g_ascii_strtoll(text, nullptr, 10)), nullptr);
  for (const char* const key : keys)
    if (g_variant_lookup(attributes, key, "i", &number)) gst_caps_set_simple(caps, key, G_TYPE_INT, number, nullptr);
}

void copy_frame_rate(GVariant* attributes, GstCaps* caps) {
  const char* text;
  int numerator, denominator = 1;
  if (g_variant_lookup(attributes, "framerate", "&s", &text) &&
      std::sscanf(text, "%9d:%9d", &numerator, &denominator) > 0 && denominator != 0)
    gst_caps_set_simple(caps, "framerate", GST_TYPE_FRACTION, numerator, denominator, nullptr);
}

std::optional<TrackData> read_track(const char* name, const char* container, GVariant* attributes) {
  const char* codec;
  if (!g_variant_lookup(attributes, "codec", "&s", &codec)) {
    log_info("rvs track {} is missing codec", name);
    return std::nullopt;
  }
  TrackData track{name, container, caps_of_codec(codec)};
  if (!track.caps) {
    log_info("rvs track {} codec_id '{}' is not recognized", name, codec);
    return std::nullopt;
  }
  if (track.media_prefix() == "audio/") {
    copy_numbers(attributes, track.caps.get(), {"bitrate", "samplerate"});
  } else if (track.is_video() || track.media_type().starts_with("image/jpeg")) {
    copy_numbers(attributes, track.caps.get(), {"width", "height"});
    copy_frame_rate(attributes, track.caps.get());
  } else {
    return std::nullopt;
  }
  return track;
}

}  // namespace

Result<std::string> clocktime_to_iso8601(Time utc) {
  if (utc == no_time) return "";
  const DateTime epoch(g_date_time_new_from_unix_utc(0)), time(g_date_time_add(epoch.get(), utc / GST_USECOND));
  if (!time) return not_converted("Failed to convert to GDateTime");
  const glib_support::Text text(g_date_time_format_iso8601(time.get()));
  if (!text) return not_converted("Failed to convert GDateTime to ISO8601");
  return text.get();
}

Result<Time> iso8601_to_clocktime(const std::string& text) {
  if (text.empty()) return no_time;
  const DateTime time(g_date_time_new_from_iso8601(text.c_str(), nullptr));
  if (!time) return not_converted("Failed to convert iso8601 to GDateTime");
  return Time(g_date_time_to_unix(time.get())) * GST_SECOND + g_date_time_get_microsecond(time.get()) * GST_USECOND;
}

Result<Span> read_span(std::string id, const std::string& start, const std::string& stop) {
  const Result<Time> begin = iso8601_to_clocktime(start), end = iso8601_to_clocktime(stop);
  if (!begin || !end) return std::unexpected((begin ? end : begin).error());
  return Span{std::move(id), *begin, *end};
}

std::vector<TrackData> read_tracks(GVariant* table) {
  std::vector<TrackData> tracks;
  for (std::size_t entry = 0; entry < g_variant_n_children(table); ++entry) {
    const char *name, *container;
    Variant list;
    g_variant_get_child(table, entry, "{&s(&s@aa{sv})}", &name, &container, base::out(list).address());
    for (std::size_t i = 0; i < g_variant_n_children(list.get()); ++i)
      if (auto track = read_track(name, container, Variant(g_variant_get_child_value(list.get(), i)).get()))
        tracks.push_back(std::move(*track));
  }
  return tracks;
}

}  // namespace gst::rvs
