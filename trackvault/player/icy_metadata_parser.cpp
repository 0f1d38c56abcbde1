#include "trackvault/player/icy_metadata_parser.h"

#include <algorithm>
#include <array>

#include "trackvault/player/audio_source_decoder/tags.h"

namespace trackvault::player::icy_metadata_parser {

using audio_source_decoder::DecoderError;

std::optional<std::string> stream_title(std::string_view metadata) {
  constexpr std::string_view key = "StreamTitle='";
  const std::size_t found = metadata.find(key);
  if (found == std::string_view::npos) return std::nullopt;
  std::string_view title = metadata.substr(found + key.size());
  if (const std::size_t end = title.find("';"); end != std::string_view::npos) {
    title = title.substr(0, end);
  } else if (title.ends_with('\'')) {
    title.remove_suffix(1);
  } else {
    return std::nullopt;
  }
  return audio_source_decoder::shown_text(title);
}

std::expected<std::size_t, DecoderError> IcyMetadataReader::read(std::span<std::byte> buffer) {
  if (left_ == 0) {
    if (const auto metadata = read_metadata(); !metadata) return std::unexpected(metadata.error());
    left_ = interval_;
  }
  const auto count = source_->read(buffer.first(std::min(buffer.size(), left_)));
  if (count) left_ -= *count;
  return count;
}

std::expected<void, DecoderError> IcyMetadataReader::read_metadata() {
  std::array<std::byte, 255 * 16> block;
  if (const auto length = read_exact(std::span(block).first(1)); !length) return length;
  const std::size_t length = 16 * std::to_integer<std::size_t>(block[0]);
  if (length == 0) return {};
  if (const auto read = read_exact(std::span(block).first(length)); !read) return read;
  std::string_view text(reinterpret_cast<const char*>(block.data()), length);
  text = text.substr(0, text.find('\0'));
  if (auto title = stream_title(text)) on_title_(std::move(*title));
  return {};
}

std::expected<void, DecoderError> IcyMetadataReader::read_exact(std::span<std::byte> buffer) {
  while (!buffer.empty()) {
    const auto count = source_->read(buffer);
    if (!count) return std::unexpected(count.error());
    if (*count == 0) {
      return std::unexpected(DecoderError{DecoderError::Kind::Unsupported, "failed to fill whole buffer"});
    }
    buffer = buffer.subspan(*count);
  }
  return {};
}

}  // namespace trackvault::player::icy_metadata_parser
