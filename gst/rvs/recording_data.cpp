#include "gst/rvs/recording_data.h"

#include <algorithm>

namespace gst::rvs {

namespace {

std::vector<TrackData> video_first(std::vector<TrackData> tracks) {
  const auto others = std::ranges::stable_partition(tracks, &TrackData::is_video);
  std::reverse(tracks.begin(), others.begin());
  return tracks;
}

}  // namespace

IdKind id_kind(std::string_view id) {
  constexpr std::string_view long_form = "99999999_999999_ffff_ffffffffffff", short_form = long_form.substr(0, 20);
  const auto fits = [](char c, char form) {
    return form == '9' ? g_ascii_isdigit(c) : form == 'f' ? g_ascii_isxdigit(c) : c == form;
  };
  return std::ranges::equal(id, short_form, fits) || std::ranges::equal(id, long_form, fits) ? IdKind::Native
                                                                                             : IdKind::Other;
}

std::string_view TrackData::media_type() const {
  if (!caps || gst_caps_get_size(caps.get()) == 0) return "";
  const GstStructure* const description = gst_caps_get_structure(caps.get(), 0);
  const char* const encrypted = gst_structure_get_string(description, "original-media-type");
  return encrypted ? encrypted : gst_structure_get_name(description);
}

std::string_view TrackData::media_prefix() const {
  for (const std::string_view prefix : {"video/", "image/", "audio/"})
    if (media_type().starts_with(prefix)) return prefix;
  return "/";
}

RecordingData::RecordingData(std::string disk_id, std::string group_id, Span first, std::vector<TrackData> tracks,
                             Time duration)
    : disk_id(std::move(disk_id)),
      group_id(std::move(group_id)),
      first(first),
      tracks(video_first(std::move(tracks))),
      duration(duration != no_time || first.start == no_time || first.stop == no_time ? duration : first.length()) {}

bool RecordingData::matches(std::string_view disk, std::string_view group, std::string_view recording) const {
  if (!disk.empty() && disk != disk_id) return false;
  return is_group() ? group == group_id : recording == first.id;
}

void RecordingData::add_span(Span span) {
  const std::lock_guard lock(mutex_);
  Span& known = spans_[span.id];
  known = std::move(span);
}

template <class Wanted>
std::optional<Span> RecordingData::find_if(Wanted wanted) const {
  if (wanted(first)) return first;
  const std::lock_guard lock(mutex_);
  for (const auto& [id, span] : spans_)
    if (wanted(span)) return span;
  return std::nullopt;
}

std::optional<Span> RecordingData::find(const std::string& id) const {
  if (id == first.id) return first;
  const std::lock_guard lock(mutex_);
  const auto found = spans_.find(id);
  return found == spans_.end() ? std::nullopt : std::optional(found->second);
}

std::optional<Span> RecordingData::find_next(const std::string& id) const {
  return find_if([&](const Span& span) { return span.previous_id == id; });
}

std::optional<Span> RecordingData::find_at(Time stream_time) const {
  return find_if([&](const Span& span) { return !is_group() || span.holds(stream_time); });
}

Time RecordingData::stream_to_utc(Time stream_time) const {
  const auto span = stream_time == no_time ? std::nullopt : find_at(stream_time);
  return span ? span->to_utc(stream_time) : no_time;
}

Time RecordingData::utc_to_stream(Time utc) const {
  if (utc == no_time || utc < first.start) return no_time;
  if (const auto span = find_if([&](const Span& any) { return any.start <= utc && utc <= any.stop; }))
    return span->to_stream(utc);

  const std::lock_guard lock(mutex_);
  for (const auto& [id, span] : spans_) {
    const auto found = spans_.find(span.previous_id);
    const Span* const previous = span.previous_id == first.id ? &first
                                 : found != spans_.end()      ? &found->second
                                                              : nullptr;
    if (previous && previous->stop < utc && utc < span.start &&
        previous->to_stream(previous->stop) == span.stream_offset)
      return span.stream_offset;
  }
  return no_time;
}

void RecordingData::add_aliases(const std::vector<TrackData>& others) {
  const std::lock_guard lock(mutex_);
  for (const TrackData& other : others) {
    const auto same = std::ranges::find_if(
        tracks, [&](const TrackData& track) { return gst_caps_is_equal(track.caps.get(), other.caps.get()); });
    if (same != tracks.end()) aliases_[&*same] = other.name;
  }
}

std::optional<std::string> RecordingData::track_name(const TrackData& track, const std::string& recording_id) const {
  if (id_kind(recording_id) == id_kind(first.id)) return track.name;
  const std::lock_guard lock(mutex_);
  const auto alias = aliases_.find(&track);
  return alias == aliases_.end() ? std::nullopt : std::optional(alias->second);
}

}  // namespace gst::rvs
