// Where the encoded bytes come from: a file, a live stream, a test's memory. Owned by the decoder
// that reads it and used on the decoder's thread only; a read may block.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "trackvault/player/audio_source_decoder/decoder_error.h"

namespace trackvault::player::audio_source_decoder {

class MediaSource {
 public:
  virtual ~MediaSource() = default;

  // Reads at least one byte; 0 is the end of the source.
  virtual std::expected<std::size_t, DecoderError> read(std::span<std::byte> buffer) = 0;

  // The length in bytes; only a source that has one can seek.
  virtual std::optional<std::uint64_t> length() const { return std::nullopt; }
  virtual bool seek(std::uint64_t /*offset*/) { return false; }
};

// A regular file; anything else under that path is refused.
std::expected<std::unique_ptr<MediaSource>, DecoderError> open_file(const std::string& path);

}  // namespace trackvault::player::audio_source_decoder
