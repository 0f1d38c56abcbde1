#include "trackvault/player/audio_source_decoder/probe.h"

#include <algorithm>
#include <array>

namespace trackvault::player::audio_source_decoder {

namespace {

struct Signature {
  std::string_view start;
  std::size_t second_offset;  // RIFF holds many things: the kind stands behind the length
  std::string_view second;
  const char* format;
};
constexpr Signature signatures[] = {
    {"\x1A\x45\xDF\xA3", 0, "", "matroska"},
    {"OggS", 0, "", "ogg"},
    {"fLaC", 0, "", "flac"},
    {"RIFF", 8, "WAVE", "wav"},
};

struct Extension {
  std::string_view extension;
  const char* format;
};
constexpr Extension extensions[] = {
    {"mp3", "mp3"}, {"flac", "flac"}, {"ogg", "ogg"},      {"oga", "ogg"},      {"opus", "ogg"},
    {"wav", "wav"}, {"wave", "wav"},  {"mka", "matroska"}, {"mkv", "matroska"}, {"webm", "matroska"},
};

std::uint32_t big_endian(std::span<const std::byte> bytes) {
  std::uint32_t value = 0;
  for (const std::byte b : bytes.first(4)) value = value << 8 | std::to_integer<std::uint32_t>(b);
  return value;
}

bool has_at(std::string_view text, std::size_t offset, std::string_view part) {
  return text.size() >= offset && text.substr(offset).starts_with(part);
}

}  // namespace

std::optional<MpegFrameHeader> read_mpeg_frame_header(std::span<const std::byte> bytes) {
  // Kilobits per second by [version 1 or 2][layer - 1][index].
  static constexpr int bit_rates[2][3][15] = {{{0, 32, 64, 96, 128, 160, 192, 224, 256, 288, 320, 352, 384, 416, 448},
                                               {0, 32, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320, 384},
                                               {0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320}},
                                              {{0, 32, 48, 56, 64, 80, 96, 112, 128, 144, 160, 176, 192, 224, 256},
                                               {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160},
                                               {0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160}}};
  static constexpr int sample_rates[] = {44100, 48000, 32000};

  if (bytes.size() < 4) return std::nullopt;
  const std::uint32_t header = big_endian(bytes);
  const unsigned version = header >> 19 & 3;  // 3: MPEG 1, 2: MPEG 2, 0: MPEG 2.5
  const unsigned layer_code = header >> 17 & 3;
  const unsigned bit_rate_index = header >> 12 & 15;
  const unsigned sample_rate_index = header >> 10 & 3;
  const bool valid = (header & 0xffe00000) == 0xffe00000 && version != 1 && layer_code != 0 && bit_rate_index != 0 &&
                     bit_rate_index != 15 && sample_rate_index != 3;
  if (!valid) return std::nullopt;

  const int layer = static_cast<int>(4 - layer_code);
  const bool first_version = version == 3;
  const int sample_rate = sample_rates[sample_rate_index] >> (first_version ? 0 : version == 2 ? 1 : 2);
  const int bit_rate = 1000 * bit_rates[first_version ? 0 : 1][layer - 1][bit_rate_index];
  const int padding = header >> 9 & 1;
  int length = 0;
  if (layer == 1) {
    length = (12 * bit_rate / sample_rate + padding) * 4;
  } else {
    const int factor = layer == 3 && !first_version ? 72 : 144;
    length = factor * bit_rate / sample_rate + padding;
  }
  return MpegFrameHeader{layer, sample_rate, (header >> 6 & 3) == 3 ? 1 : 2, static_cast<std::size_t>(length)};
}

FoundFormat probe_format(std::span<const std::byte> head) {
  const std::string_view text(reinterpret_cast<const char*>(head.data()), head.size());
  for (const Signature& signature : signatures) {
    if (text.starts_with(signature.start) && has_at(text, signature.second_offset, signature.second)) {
      return {signature.format, 0};
    }
  }
  for (std::size_t i = 0; i + 4 <= head.size(); ++i) {
    const auto first = read_mpeg_frame_header(head.subspan(i));
    if (!first || i + first->bytes + 4 > head.size()) continue;
    const auto second = read_mpeg_frame_header(head.subspan(i + first->bytes));
    if (second && second->layer == first->layer && second->sample_rate == first->sample_rate) return {"mp3", i};
  }
  return {nullptr, 0};
}

const char* format_of_extension(std::string_view extension) {
  const auto* found = std::ranges::find(extensions, extension, &Extension::extension);
  return found == std::end(extensions) ? nullptr : found->format;
}

}  // namespace trackvault::player::audio_source_decoder
