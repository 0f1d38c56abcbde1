#include "trackvault/player/audio_source_decoder/libopus_decoder.h"

#include <opus/opus.h>
#include <utility>

#include "audio_common/logging.h"

namespace trackvault::player::audio_source_decoder::libopus_decoder {

namespace log = audio_common::log;
using enum DecoderError::Kind;

std::expected<std::unique_ptr<Codec>, DecoderError> OpusDecoder::create(int channels) {
  if (channels == 0) return std::unexpected(DecoderError{Unsupported, "No channels."});
  if (channels != 1 && channels != 2) return std::unexpected(DecoderError{Unsupported, "Unsupported channel count"});
  int error = 0;
  ::OpusDecoder* state = opus_decoder_create(sample_rate, channels, &error);
  if (!state) {
    log::error("libopus_decoder", "Failed to create opus decoder: {}", opus_strerror(error));
    return std::unexpected(DecoderError{ProbableDataCorruption, "Failed to create opus decoder"});
  }
  return std::unique_ptr<Codec>(new OpusDecoder(state, channels));
}

OpusDecoder::~OpusDecoder() { opus_decoder_destroy(state_); }

std::expected<void, DecoderError> OpusDecoder::send(const Packet* packet) {
  if (!packet) return {};
  opus_decoder_ctl(state_, OPUS_SET_GAIN(packet->opus_gain));
  const auto bytes = packet->bytes();
  // Without data libopus conceals a lost packet.
  const auto* data = bytes.empty() ? nullptr : reinterpret_cast<const unsigned char*>(bytes.data());
  const int frames = opus_decode(state_, data, static_cast<opus_int32>(bytes.size()), scratch_.data(), most_frames, 0);
  if (frames < 0) {
    log::error("libopus_decoder", "Decode error: {}", opus_strerror(frames));
    return std::unexpected(DecoderError{ProbableDataCorruption, "opus decode failed"});
  }
  for (int side = 0; side < channels_; ++side) {
    sides_[side].resize(frames);
    for (int i = 0; i < frames; ++i) sides_[side][i] = static_cast<float>(scratch_[i * channels_ + side]) / 32768.0f;
  }
  has_block_ = true;
  return {};
}

std::expected<std::optional<AudioBlock>, DecoderError> OpusDecoder::next() {
  if (!std::exchange(has_block_, false)) return std::nullopt;
  return AudioBlock{sides_[0], sides_[channels_ - 1], sample_rate};
}

}  // namespace trackvault::player::audio_source_decoder::libopus_decoder
