#include "recorder/takebox_av/segments/muxer_streams.h"

#include <algorithm>

#include "recorder/takebox_av/common/log.h"

extern "C" {
#include <libavcodec/codec_desc.h>
#include <libavformat/avformat.h>
}

namespace recorder {
namespace {

// For a video source that brings none: a sequence and a picture parameter set of H.264.
constexpr std::uint8_t default_parameter_sets[] = {0x00, 0x00, 0x00, 0x01, 0x67, 0x4D, 0x00, 0x29, 0xF8, 0x41,
                                                   0xA2, 0x00, 0x00, 0x00, 0x01, 0x68, 0xCE, 0x38, 0x80};

AVStream* add_stream(AVFormatContext& muxer, AVMediaType type, AVCodecID id, std::span<const std::uint8_t> extradata) {
  AVStream* stream = avformat_new_stream(&muxer, nullptr);
  if (!stream) return nullptr;
  AVCodecParameters& codec = *stream->codecpar;
  codec.codec_type = type;
  codec.codec_id = id;
  if (extradata.empty()) return stream;
  codec.extradata = static_cast<std::uint8_t*>(av_mallocz(extradata.size() + AV_INPUT_BUFFER_PADDING_SIZE));
  if (!codec.extradata) return nullptr;
  std::ranges::copy(extradata, codec.extradata);
  codec.extradata_size = extradata.size();
  return stream;
}

}  // namespace

bool add_video_stream(AVFormatContext& muxer, StreamSettings video) {
  const AVCodecDescriptor* codec = avcodec_descriptor_get_by_name(video.text("codec"));
  if (!codec) {
    log_warning("Failed to find a video codec for {}", video.text("codec"));
    return false;
  }
  AVStream* stream = add_stream(muxer, AVMEDIA_TYPE_VIDEO, codec->id,
                                video.text("extradata", nullptr) ? video.extradata() : default_parameter_sets);
  if (!stream) return false;
  stream->avg_frame_rate = av_make_q(video.number("frameratenum"), video.number("framerateden"));
  stream->time_base = {1, 1000};
  stream->codecpar->width = video.number("width");
  stream->codecpar->height = video.number("height");
  return true;
}

bool add_audio_stream(AVFormatContext& muxer, StreamSettings audio) {
  const AVCodecDescriptor* codec = avcodec_descriptor_get_by_name(audio.text("codec"));
  const int rate = audio.number("samplerate"), channels = audio.number("nbrofchannels");
  if (!codec) {
    log_warning("Failed to find an audio codec descriptor for {}", audio.text("codec"));
    return false;
  }
  if (rate == 0 || channels == 0) {
    log_warning("Failed to find the {}", rate == 0 ? "audio sample rate" : "audio's number of channels");
    return false;
  }
  AVStream* stream = add_stream(muxer, AVMEDIA_TYPE_AUDIO, codec->id, audio.extradata());
  if (!stream) return false;
  stream->codecpar->sample_rate = rate;
  stream->codecpar->bit_rate = audio.number("bitrate");
  av_channel_layout_from_mask(&stream->codecpar->ch_layout, channels == 1 ? AV_CH_LAYOUT_MONO : AV_CH_LAYOUT_STEREO);
  return true;
}

}  // namespace recorder
