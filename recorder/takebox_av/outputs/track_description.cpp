#include "recorder/takebox_av/outputs/track_description.h"

#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/stream_settings.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/common/trigger.h"
#include "recorder/takebox_av/outputs/codec_parameters.h"

namespace recorder {
namespace {

struct CodecToken {
  std::string_view kind, mime_type, token;
};
constexpr CodecToken codec_tokens[] = {
    {"video", "video/x-h264", "avc1"},  {"video", "video/x-h265", "hev1"},  {"video", "video/x-av1", "av01"},
    {"video", "image/jpeg", "mjpg"},    {"audio", "audio/mpeg", "mp4a.40"}, {"audio", "audio/x-opus", "opus"},
    {"audio", "audio/x-mulaw", "ulaw"}, {"audio", "audio/x-raw", "raw"},
};

std::string codec_text(const takebox_av_parameters& parameters, std::string_view kind, StreamSettings stream) {
  for (const CodecToken& codec : codec_tokens) {
    if (codec.kind == kind && stream.is("mimetype", codec.mime_type)) {
      return std::string(codec.token) + codec_suffix(parameters, codec.token).value_or("");
    }
  }
  log_warning("Unknown {} mimetype '{}'", kind, stream.text("mimetype"));
  return "octet-stream";
}

}  // namespace

TrackContent all_streams(const takebox_av_parameters& parameters) {
  return {parameters.video_settings != nullptr, parameters.audio_settings != nullptr};
}

std::optional<std::string> codec_suffix(const takebox_av_parameters& parameters, std::string_view token) {
  const Extradata video = StreamSettings(parameters.video_settings).extradata();
  if (const auto h264 = token == "avc1" ? h264_parameters(video) : std::nullopt) {
    return fmt::format(".{:02X}{:02X}{:02X}", h264->profile, h264->constraint_flags, h264->level);
  }
  if (const auto av1 = token == "av01" ? av1_parameters(video) : std::nullopt) {
    return fmt::format(".{}.{:02}{}.{:02}", av1->profile, av1->level, av1->tier, av1->bit_depth);
  }
  const Extradata audio = StreamSettings(parameters.audio_settings).extradata();
  if (const auto object_type = token == "mp4a.40" ? aac_audio_object_type(audio) : std::nullopt) {
    return fmt::format(".{}", *object_type);
  }
  return std::nullopt;
}

std::string mime_type(const takebox_av_parameters& parameters, TrackContent content) {
  const std::string_view container = parameters.container_format;
  const char* type = "video/x-matroska";
  if (container == "mp4" || container == "cmaf") {
    type = parameters.separate_tracks && content.audio && !content.video ? "audio/mp4" : "video/mp4";
  }
  return fmt::format("{}; codecs=\"{}{}{}\"", type,
                     content.video ? codec_text(parameters, "video", parameters.video_settings) : "",
                     content.video && content.audio ? ", " : "",
                     content.audio ? codec_text(parameters, "audio", parameters.audio_settings) : "");
}

Attributes track_attributes(const takebox_av_parameters& parameters, TrackContent content) {
  Attributes attributes;
  const auto add = [&](const char* name, std::string value) {
    attributes.entries.emplace_back(name, std::move(value));
  };
  if (const StreamSettings video = parameters.video_settings; video && content.video) {
    const std::int64_t numerator = video.number("frameratenum"), denominator = video.number("framerateden");
    add("videoresolution", fmt::format("{}x{}", video.text("width"), video.text("height")));
    add("videowidth", video.text("width"));
    add("videoheight", video.text("height"));
    add("videoframeratefraction", fmt::format("{}:{}", numerator, denominator));
    add("videoframerate", fmt::format("{:.2f}", denominator ? double(numerator) / denominator : 0));
    add("videochannel", video.text("camera", "1"));
    add("videobitrate", "0");
  }
  if (const StreamSettings audio = parameters.audio_settings; audio && content.audio) {
    add("audiobitrate", std::to_string(audio.number("bitrate") / 1000));
    add("audiobitspersec", audio.text("bitrate", "0"));
    add("audiosamplerate", std::to_string(audio.number("samplerate") / 1000));
    add("audiosamplespersec", audio.text("samplerate"));
    add("audionbrofchannels", audio.text("nbrofchannels"));
    add("audiochannel", audio.text("audiochannel", "1"));
  }
  const std::string container = parameters.container_format;
  const char* cmaf_type = content.audio && !content.video ? "m4a" : "m4v";
  add("mediatype", container == "mp4" ? "mp4" : container == "cmaf" ? cmaf_type : "mkv");
  add("containertype", container);
  return attributes;
}

Attributes recording_attributes(const takebox_av_parameters& parameters, std::int64_t trigger_time, std::int64_t start,
                                const std::string& source) {
  const Trigger trigger = trigger_of(parameters);
  return {{
      {"eventtopic", trigger.trigger_name},
      {"triggeraction", trigger.event_name},
      {"triggername", trigger.trigger_name},
      {"triggertime", format_compact_time(trigger_time)},
      {"recordingstarttime", format_compact_time(start)},
      {"source", source},
      {"fullcontenttype", mime_type(parameters, all_streams(parameters))},
  }};
}

std::vector<TrackDescription> describe_tracks(const takebox_av_parameters& parameters) {
  // The two factors differ; receivers are used to that.
  const std::int64_t nominal_duration = parameters.force_duration_s
                                            ? parameters.force_duration_s * std::int64_t{1'000'000}
                                            : static_cast<std::int64_t>(parameters.segment_duration_desired_s * 1000);
  std::vector<TrackDescription> tracks;
  const auto add = [&](const char* client_id, TrackContent content) {
    const bool is_video = content.video && !StreamSettings(parameters.video_settings).is("mimetype", "image/jpeg");
    tracks.emplace_back(client_id, "1", mime_type(parameters, content), nominal_duration, is_video,
                        track_attributes(parameters, content));
  };
  const TrackContent all = all_streams(parameters);
  if (!parameters.separate_tracks) add("V1", all);
  if (parameters.separate_tracks && all.video) add("V1", {.video = true, .audio = false});
  if (parameters.separate_tracks && all.audio) add("A1", {.video = false, .audio = true});
  return tracks;
}

}  // namespace recorder

GVariant* glib_support::BusValue<recorder::Attributes>::pack(Packing& packing, const recorder::Attributes& attributes) {
  std::vector<GVariant*> entries;
  for (const auto& [name, value] : attributes.entries) {
    entries.push_back(g_variant_new_dict_entry(BusValue<std::string>::pack(packing, name),
                                               BusValue<std::string>::pack(packing, value)));
  }
  return g_variant_new_array(G_VARIANT_TYPE("{ss}"), entries.data(), entries.size());
}
