#include "trackvault/player/audio_source_decoder/packet.h"

#include <new>

#include "trackvault/player/audio_source_decoder/library_functions.h"

namespace trackvault::player::audio_source_decoder {

using std::chrono::microseconds;

Packet::Packet() : av(library().av_packet_alloc()) {
  if (!av) throw std::bad_alloc();
}

Packet::~Packet() {
  AVPacket* packet = av;
  library().av_packet_free(&packet);
}

std::span<const std::byte> Packet::bytes() const {
  return {reinterpret_cast<const std::byte*>(av->data), static_cast<std::size_t>(av->size)};
}

namespace {

// RFC 6716, table 2: the frame length by the configuration in the packet's first byte.
microseconds opus_frame_duration(unsigned configuration) {
  static constexpr int silk[] = {10000, 20000, 40000, 60000};
  static constexpr int hybrid[] = {10000, 20000};
  static constexpr int celt[] = {2500, 5000, 10000, 20000};
  if (configuration < 12) return microseconds(silk[configuration % 4]);
  if (configuration < 16) return microseconds(hybrid[configuration % 2]);
  return microseconds(celt[configuration % 4]);
}

std::expected<microseconds, DecoderError> opus_packet_duration(std::span<const std::byte> bytes) {
  using enum DecoderError::Kind;
  if (bytes.empty()) return std::unexpected(DecoderError{ProbableDataCorruption, "opus 0 byte packet"});
  const auto toc = std::to_integer<unsigned>(bytes[0]);
  const microseconds frame = opus_frame_duration(toc >> 3);
  const unsigned code = toc & 3;
  if (code == 0) return frame;
  if (code < 3) return 2 * frame;
  if (bytes.size() < 2) {
    return std::unexpected(DecoderError{ProbableDataCorruption, "opus code 3 packet missing number of frames byte"});
  }
  return std::to_integer<int>(bytes[1] & std::byte{0x3f}) * frame;
}

}  // namespace

std::expected<microseconds, DecoderError> packet_duration(bool is_opus, TimeBase time_base, std::uint32_t ticks,
                                                          std::span<const std::byte> bytes) {
  if (ticks != 0) {
    const microseconds tick(std::int64_t{time_base.numerator} * 1'000'000 / time_base.denominator);
    return tick * ticks;
  }
  if (is_opus) return opus_packet_duration(bytes);
  return microseconds(0);
}

}  // namespace trackvault::player::audio_source_decoder
