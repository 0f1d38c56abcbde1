#include "trackvault/player/audio_source_decoder/codec.h"

#include <algorithm>
#include <array>
#include <new>
#include <vector>

#include "trackvault/player/audio_source_decoder/container.h"
#include "trackvault/player/audio_source_decoder/libopus_decoder.h"
#include "trackvault/player/audio_source_decoder/library_functions.h"

namespace trackvault::player::audio_source_decoder {

namespace {

using enum DecoderError::Kind;

constexpr int longest_block = 4096;  // samples: a packet of PCM may last for hours

constexpr std::array allowed_codecs{
    AV_CODEC_ID_ADPCM_MS,  AV_CODEC_ID_ADPCM_IMA_WAV, AV_CODEC_ID_FLAC,      AV_CODEC_ID_MP3,
    AV_CODEC_ID_VORBIS,    AV_CODEC_ID_PCM_S32LE,     AV_CODEC_ID_PCM_S32BE, AV_CODEC_ID_PCM_S24LE,
    AV_CODEC_ID_PCM_S24BE, AV_CODEC_ID_PCM_S16LE,     AV_CODEC_ID_PCM_S16BE, AV_CODEC_ID_PCM_S8,
    AV_CODEC_ID_PCM_U32LE, AV_CODEC_ID_PCM_U32BE,     AV_CODEC_ID_PCM_U24LE, AV_CODEC_ID_PCM_U24BE,
    AV_CODEC_ID_PCM_U16LE, AV_CODEC_ID_PCM_U16BE,     AV_CODEC_ID_PCM_U8,    AV_CODEC_ID_PCM_F32LE,
    AV_CODEC_ID_PCM_F32BE, AV_CODEC_ID_PCM_F64LE,     AV_CODEC_ID_PCM_F64BE, AV_CODEC_ID_PCM_ALAW,
    AV_CODEC_ID_PCM_MULAW};

template <class Sample>
float to_float(Sample sample) {
  if constexpr (std::is_same_v<Sample, std::uint8_t>) return static_cast<float>(sample - 128) / 128.0f;
  if constexpr (std::is_same_v<Sample, std::int16_t>) return static_cast<float>(sample) / 32768.0f;
  if constexpr (std::is_same_v<Sample, std::int32_t>) return static_cast<float>(sample) / 2147483648.0f;
  return static_cast<float>(sample);
}

template <class Sample>
void convert(const std::uint8_t* from, int step, std::span<float> to) {
  const auto* samples = reinterpret_cast<const Sample*>(from);
  for (std::size_t i = 0; i < to.size(); ++i) to[i] = to_float(samples[i * step]);
}

struct SampleFormat {
  AVSampleFormat packed;  // its planar form converts alike
  void (*convert)(const std::uint8_t* from, int step, std::span<float> to);
};
constexpr SampleFormat sample_formats[] = {
    {AV_SAMPLE_FMT_U8, convert<std::uint8_t>},  {AV_SAMPLE_FMT_S16, convert<std::int16_t>},
    {AV_SAMPLE_FMT_S32, convert<std::int32_t>}, {AV_SAMPLE_FMT_FLT, convert<float>},
    {AV_SAMPLE_FMT_DBL, convert<double>},
};

class LibraryCodec final : public Codec {
 public:
  LibraryCodec() : frame_(library().av_frame_alloc()) {
    if (!frame_) throw std::bad_alloc();
  }
  ~LibraryCodec() override {
    library().av_frame_free(&frame_);
    library().avcodec_free_context(&context_);
  }

  std::expected<void, DecoderError> open(const AVCodec& codec, const AVCodecParameters& track) {
    context_ = library().avcodec_alloc_context3(&codec);
    if (!context_) throw std::bad_alloc();
    int result = library().avcodec_parameters_to_context(context_, &track);
    context_->thread_count = 1;
    // Every decoded frame is played, an encoder's padding included.
    context_->flags2 |= AV_CODEC_FLAG2_SKIP_MANUAL;
    if (result >= 0) result = library().avcodec_open2(context_, &codec, nullptr);
    if (result < 0) return std::unexpected(from_decoding_error(result));
    return {};
  }

  std::expected<void, DecoderError> send(const Packet* packet) override {
    const int result = library().avcodec_send_packet(context_, packet ? packet->av : nullptr);
    if (result < 0 && result != AVERROR_EOF) return std::unexpected(from_decoding_error(result));
    return {};
  }

  std::expected<std::optional<AudioBlock>, DecoderError> next() override {
    if (given_ == frame_->nb_samples) {
      given_ = 0;
      const int result = library().avcodec_receive_frame(context_, frame_);
      if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return std::nullopt;
      if (result < 0) return std::unexpected(from_decoding_error(result));
    }
    const int first = given_;
    given_ = std::min(frame_->nb_samples, first + longest_block);
    return block(first, given_ - first);
  }

 private:
  std::expected<std::optional<AudioBlock>, DecoderError> block(int first, int length) {
    const auto format = static_cast<AVSampleFormat>(frame_->format);
    const bool planar = library().av_sample_fmt_is_planar(format) != 0;
    const int channels = frame_->ch_layout.nb_channels;
    const auto count = static_cast<std::size_t>(length);
    if (channels < 1) return std::unexpected(DecoderError{ProbableDataCorruption, "unknown channel count"});

    std::array<std::span<const float>, 2> sides;
    for (int side = 0; side < std::min(channels, 2); ++side) {
      if (format == AV_SAMPLE_FMT_FLTP) {
        sides[side] = {reinterpret_cast<const float*>(frame_->extended_data[side]) + first, count};
        continue;
      }
      const auto* known =
          std::ranges::find(sample_formats, library().av_get_packed_sample_fmt(format), &SampleFormat::packed);
      if (known == std::end(sample_formats)) return std::unexpected(DecoderError{Unsupported, "sample format"});
      converted_[side].resize(count);
      const int step = planar ? 1 : channels;
      const std::uint8_t* samples = planar ? frame_->extended_data[side] : frame_->data[0];
      const int offset = (first * step + (planar ? 0 : side)) * library().av_get_bytes_per_sample(format);
      known->convert(samples + offset, step, converted_[side]);
      sides[side] = converted_[side];
    }
    if (channels == 1) sides[1] = sides[0];
    return AudioBlock{sides[0], sides[1], frame_->sample_rate};
  }

  AVCodecContext* context_ = nullptr;
  AVFrame* frame_;
  int given_ = 0;  // of the frame's samples
  std::array<std::vector<float>, 2> converted_;
};

}  // namespace

bool Codec::may_decode(const AVCodecParameters& track) {
  return std::ranges::find(allowed_codecs, track.codec_id) != allowed_codecs.end();
}

std::expected<std::unique_ptr<Codec>, DecoderError> Codec::create(const AVCodecParameters& track) {
  if (track.codec_id == AV_CODEC_ID_OPUS) {
    return libopus_decoder::OpusDecoder::create(track.ch_layout.nb_channels);
  }
  const AVCodec* codec = may_decode(track) ? library().avcodec_find_decoder(track.codec_id) : nullptr;
  if (!codec) return std::unexpected(DecoderError{Unsupported, "core (codec):unsupported codec"});
  auto decoder = std::make_unique<LibraryCodec>();
  if (const auto opened = decoder->open(*codec, track); !opened) return std::unexpected(opened.error());
  return decoder;
}

}  // namespace trackvault::player::audio_source_decoder
