#include "trackvault/player/audio_source_decoder/audio_source_decoder.h"

extern "C" {
#include <libavcodec/codec_par.h>
}

#include "trackvault/player/audio_source_decoder/codec.h"
#include "trackvault/player/audio_source_decoder/container.h"

namespace trackvault::player::audio_source_decoder {

namespace {

constexpr std::size_t most_prefetched_bytes = 1'000'000;  // three seconds of any usual station
constexpr int most_faults_at_the_end = 1000;              // a picture in a tag holds many things that look like frames
constexpr int most_refused_packets = 10;  // in a row; a station changes its source in the middle of a frame

}  // namespace

AudioSourceDecoder::AudioSourceDecoder() = default;
AudioSourceDecoder::AudioSourceDecoder(AudioSourceDecoder&&) noexcept = default;
AudioSourceDecoder& AudioSourceDecoder::operator=(AudioSourceDecoder&&) noexcept = default;
AudioSourceDecoder::~AudioSourceDecoder() = default;

std::expected<AudioSourceDecoder, DecoderError> AudioSourceDecoder::open(std::unique_ptr<MediaSource> source,
                                                                         std::string_view extension,
                                                                         MetadataCallback callback) {
  auto container = Container::open(std::move(source), extension);
  if (!container) return std::unexpected(container.error());
  AudioSourceDecoder decoder;
  decoder.container_ = std::move(*container);
  decoder.callback_ = std::move(callback);
  decoder.report_new_tags();
  auto codec = Codec::create(decoder.container_->track());
  if (!codec) return std::unexpected(decoder.container_->cause_of(codec.error()));
  decoder.codec_ = std::move(*codec);
  return decoder;
}

void AudioSourceDecoder::report_new_tags() {
  const auto tags = container_->new_tags();
  if (tags && callback_) callback_(*tags);
}

std::expected<std::unique_ptr<Packet>, DecoderError> AudioSourceDecoder::next_packet() {
  auto packet = container_->next_packet();
  report_new_tags();
  return packet;
}

std::expected<std::chrono::microseconds, DecoderError> AudioSourceDecoder::packet_duration(const Packet& packet) const {
  const bool is_opus = container_->track().codec_id == AV_CODEC_ID_OPUS;
  return audio_source_decoder::packet_duration(is_opus, container_->time_base(), packet.ticks, packet.bytes());
}

std::expected<std::optional<AudioBlock>, DecoderError> AudioSourceDecoder::decode() {
  auto block = next_block();
  if (block) {
    has_sounded_ |= block->has_value();
    return block;
  }
  // What follows the last good frame of a file is its end: a tag, or a frame that was cut. Damage has sound behind it.
  if (has_sounded_ && container_->is_file()) {
    auto later = block;
    for (int faults = 0; !later && faults < most_faults_at_the_end; ++faults) later = next_block();
    if (later && !*later) return later;
  }
  return std::unexpected(container_->cause_of(block.error()));
}

std::expected<std::optional<AudioBlock>, DecoderError> AudioSourceDecoder::next_block() {
  for (int refused = 0;;) {
    auto block = codec_->next();
    if (block && (*block || ended_)) return block;

    std::expected<void, DecoderError> taken;
    if (block) {
      auto packet = take_packet();
      if (!packet) return std::unexpected(packet.error());
      ended_ = !*packet;
      taken = codec_->send(packet->get());
    } else {
      taken = std::unexpected(block.error());
    }
    if (!taken && (container_->is_file() || ++refused > most_refused_packets)) return std::unexpected(taken.error());
  }
}

std::expected<std::unique_ptr<Packet>, DecoderError> AudioSourceDecoder::take_packet() {
  if (queued_.empty()) return next_packet();
  auto packet = std::move(queued_.front());
  queued_.pop_front();
  return packet;
}

std::expected<AudioSourceDecoder, DecoderError> open_decoder_blocking(const std::string& path,
                                                                      AudioSourceDecoder::MetadataCallback callback) {
  auto file = open_file(path);
  if (!file) return std::unexpected(file.error());
  const std::string_view extension = std::string_view(path).substr(path.rfind('.') + 1);
  return AudioSourceDecoder::open(std::move(*file), extension, std::move(callback));
}

std::expected<AudioSourceDecoder, DecoderError> open_and_prefetch_blocking(
    std::unique_ptr<MediaSource> source, std::chrono::microseconds target,
    AudioSourceDecoder::MetadataCallback callback) {
  auto decoder = AudioSourceDecoder::open(std::move(source), "", std::move(callback));
  if (!decoder) return decoder;
  std::chrono::microseconds queued{};
  std::size_t bytes = 0;
  while (queued < target && bytes < most_prefetched_bytes) {
    auto packet = decoder->next_packet();
    if (!packet) return std::unexpected(packet.error());
    if (!*packet) break;
    const auto duration = decoder->packet_duration(**packet);
    if (!duration) return std::unexpected(duration.error());
    queued += *duration;
    bytes += (*packet)->bytes().size();
    decoder->queued_packets().push_back(std::move(*packet));
  }
  return decoder;
}

}  // namespace trackvault::player::audio_source_decoder
