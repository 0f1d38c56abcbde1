// Takes the titles out of a web-radio stream, which stand between its audio bytes at equal distances.
// Decoder's thread.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "trackvault/player/audio_source_decoder/media_source.h"

namespace trackvault::player::icy_metadata_parser {

// "StreamTitle='Band - Song';StreamUrl='';" gives "Band - Song".
std::optional<std::string> stream_title(std::string_view metadata);

class IcyMetadataReader final : public audio_source_decoder::MediaSource {
 public:
  // The interval is the count of audio bytes between two metadata blocks, above 0.
  IcyMetadataReader(std::unique_ptr<MediaSource> source, std::size_t interval,
                    std::function<void(std::string)> on_title)
      : source_(std::move(source)), interval_(interval), left_(interval), on_title_(std::move(on_title)) {}

  std::expected<std::size_t, audio_source_decoder::DecoderError> read(std::span<std::byte> buffer) override;

 private:
  std::expected<void, audio_source_decoder::DecoderError> read_metadata();
  std::expected<void, audio_source_decoder::DecoderError> read_exact(std::span<std::byte> buffer);

  std::unique_ptr<MediaSource> source_;
  const std::size_t interval_;
  std::size_t left_;  // audio bytes up to the next block
  std::function<void(std::string)> on_title_;
};

}  // namespace trackvault::player::icy_metadata_parser
