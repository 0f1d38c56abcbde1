#include "trackvault/player/audio_source_decoder/plain_source.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <endian.h>
#include <utility>

#include "base/text.h"
#include "trackvault/player/audio_source_decoder/id3.h"
#include "trackvault/player/audio_source_decoder/probe.h"

namespace trackvault::player::audio_source_decoder {

namespace {

using enum DecoderError::Kind;

constexpr std::size_t most_bytes_without_sound = 32 << 20;  // FLAC has its pictures there
constexpr std::size_t read_step = 64 * 1024;
constexpr std::size_t probe_step = 2048;  // a live source delivers slowly: no more than is needed
constexpr std::size_t probe_limit = 64 * 1024;
constexpr std::size_t longest_tag = 16 << 20;  // of a longer one only the beginning is looked at
constexpr std::size_t longest_header = 1 << 20;
constexpr std::size_t beginning_length = 32 * 1024;

constexpr std::array<std::string_view, 3> needed_chunks{"fmt ", "fact", "LIST"};

// Of an APE tag, by the bytes that it ends with; 0 when they are none.
constexpr std::size_t ape_frame_length = 32;
std::uint64_t ape_tag_length(std::string_view footer) {
  if (footer.size() < ape_frame_length || !footer.starts_with("APETAGEX")) return 0;
  std::uint32_t length = 0, flags = 0;
  std::memcpy(&length, &footer[12], sizeof length);
  std::memcpy(&flags, &footer[20], sizeof flags);
  const bool has_header = flags >> 31;  // which isn't counted
  return std::uint64_t{length} + (has_header ? ape_frame_length : 0);
}

// Of a wave file's "fmt " chunk. FFmpeg writes any rate for ADPCM, and by a wrong one the library tells a wrong length.
void correct_byte_rate(std::span<char> chunk) {
  constexpr std::uint16_t ms_adpcm = 2, ima_adpcm = 17;
  struct {
    std::uint16_t codec, channels;
    std::uint32_t rate, byte_rate;
    std::uint16_t block_bytes, bits, more_bytes, block_frames;
  } format;
  if (chunk.size() < 8 + sizeof format) return;
  std::memcpy(&format, &chunk[8], sizeof format);
  if ((format.codec != ms_adpcm && format.codec != ima_adpcm) || format.block_frames == 0) return;
  format.byte_rate = static_cast<std::uint32_t>(std::uint64_t{format.rate} * format.block_bytes / format.block_frames);
  std::memcpy(&chunk[8], &format, sizeof format);
}

}  // namespace

std::expected<std::unique_ptr<PlainSource>, DecoderError> PlainSource::open(std::unique_ptr<MediaSource> source,
                                                                            std::string_view extension) {
  std::unique_ptr<PlainSource> plain(new PlainSource(std::move(source)));
  if (const auto read = plain->read_front(extension); !read) return std::unexpected(read.error());
  return plain;
}

std::expected<void, DecoderError> PlainSource::read_front(std::string_view extension) {
  pass_tags();
  find_format(extension);
  if (error_) return std::unexpected(*error_);
  const std::string_view format = format_;
  if (format == "wav") {
    read_wave_header();
  } else if (is_file_) {
    cut_tags_behind();
  }

  if (is_file_) {
    rest_ = place_ - peeked_.size();
    length_ = front_.size() + end_ - std::min(rest_, end_);
    peek(format == "flac" ? skip_to_flac_texts() : beginning_length);
    beginning_ = std::move(peeked_);
    seek(0);
  } else {
    front_ += std::move(peeked_);
  }
  if (error_) return std::unexpected(*error_);
  return {};
}

void PlainSource::pass_tags() {
  for (;;) {
    const std::string_view head = peek(probe_step);
    std::size_t length = id3_tag_length(head);
    if (length == 0)
      length = std::min(head.find_first_not_of('\0'), head.size());  // padding, of which there may be much
    else if (front_.empty())
      front_ = id3_texts(peek(std::min(length, longest_tag)));
    if (length == 0) return peeked_.shrink_to_fit();
    skip(length);
  }
}

void PlainSource::find_format(std::string_view extension) {
  for (std::size_t length = probe_step; length <= probe_limit; length *= 2) {
    const std::string_view head = peek(length);
    const FoundFormat found = probe_format(std::as_bytes(std::span(head)));
    if (found.name) {
      format_ = found.name;
      return skip(found.begin);
    }
    if (head.size() < length) break;
  }
  format_ = format_of_extension(extension);
  if (!format_ && !error_) error_ = DecoderError{Unsupported, "no suitable format reader found"};
}

void PlainSource::read_wave_header() {
  std::string header(peek(12)), sound_header;
  skip(12);
  std::uint64_t sound = end_;
  while (peek(8).size() == 8) {
    const std::string id(peek(4));
    std::uint32_t size = 0;
    std::memcpy(&size, peek(8).data() + 4, sizeof size);
    const std::uint64_t length = 8 + std::uint64_t{size} + size % 2;
    if (id == "data" && sound_header.empty()) {
      sound_header = peek(8);
      sound = place_ - peeked_.size() + 8;
      if (!is_file_ || size == 0) break;  // the sound goes on to the end
      end_ = std::min(end_, sound + size);
    } else if (base::equals_ignoring_case(id, "id3 ") && front_.empty()) {
      front_ = id3_texts(peek(std::min<std::uint64_t>(length, longest_tag)).substr(8));
    } else if (std::ranges::find(needed_chunks, id) != needed_chunks.end() &&
               header.size() + length <= longest_header) {
      const std::size_t begin = header.size();
      header += peek(length);
      if (id == "fmt ") correct_byte_rate(std::span(header).subspan(begin));
    }
    skip(length);
  }
  front_ += header + sound_header;
  is_file_ ? go_to(sound) : skip(8);
}

void PlainSource::cut_tags_behind() {
  const std::uint64_t begin = std::min(place_ - peeked_.size(), end_);
  const auto peek_last = [&](std::size_t length) {
    go_to(end_ - std::min<std::uint64_t>(length, end_ - begin));
    return peek(length);
  };
  if (const std::string_view tag = peek_last(id3v1_length); tag.size() == id3v1_length && tag.starts_with("TAG")) {
    if (front_.empty()) front_ = id3v1_texts(tag);
    end_ -= id3v1_length;
  }
  if (const auto length = ape_tag_length(peek_last(ape_frame_length)); length <= end_ - begin) end_ -= length;
  go_to(begin);
}

std::size_t PlainSource::skip_to_flac_texts() {
  constexpr std::uint32_t is_last = 0x80, texts = 4;
  skip(4);
  for (;;) {
    std::uint32_t header = 0;  // the block's type, and its length in three bytes
    const std::string_view bytes = peek(sizeof header);
    if (bytes.size() < sizeof header) return 0;
    std::memcpy(&header, bytes.data(), sizeof header);
    header = be32toh(header);
    const std::uint32_t type = header >> 24, length = sizeof header + (header & 0xffffff);
    if ((type & ~is_last) == texts) return std::min<std::size_t>(length, longest_header);
    if (type & is_last) return 0;
    skip(length);
  }
}

std::string_view PlainSource::peek(std::size_t length) {
  while (peeked_.size() < length && !error_) {
    const std::size_t old = peeked_.size();
    peeked_.resize(old + std::clamp(length - old, probe_step, read_step));
    const auto count = read_source(std::as_writable_bytes(std::span(peeked_).subspan(old)));
    peeked_.resize(old + count.value_or(0));
    if (!count) error_ = count.error();
    if (count == 0) break;
  }
  return std::string_view(peeked_).substr(0, length);
}

void PlainSource::skip(std::uint64_t length) {
  for (;;) {
    const std::size_t peeked = std::min<std::uint64_t>(length, peeked_.size());
    peeked_.erase(0, peeked);
    length -= peeked;
    if (length == 0) return;
    if (is_file_) return go_to(place_ + length);
    if (peek(1).empty()) return;
  }
}

void PlainSource::go_to(std::uint64_t place) {
  peeked_.clear();
  source_->seek(place_ = place);
}

std::expected<std::size_t, DecoderError> PlainSource::read_source(std::span<std::byte> buffer) {
  const auto count = source_->read(buffer);
  if (!count) return count;
  place_ += *count;
  bytes_without_sound_ += *count;
  if (bytes_without_sound_ > most_bytes_without_sound) {
    return std::unexpected(DecoderError{RefusedPotentiallyMalicious, "too much data without a sound"});
  }
  return count;
}

std::expected<std::size_t, DecoderError> PlainSource::read(std::span<std::byte> buffer) {
  std::expected<std::size_t, DecoderError> count = 0;
  if (read_ < front_.size()) {
    count = std::min<std::size_t>(buffer.size(), front_.size() - read_);
    std::memcpy(buffer.data(), front_.data() + read_, *count);
  } else {
    if (length_) buffer = buffer.first(std::min<std::uint64_t>(buffer.size(), *length_ - std::min(read_, *length_)));
    count = read_source(buffer);
  }
  read_ += count.value_or(0);
  return count;
}

bool PlainSource::seek(std::uint64_t offset) {
  read_ = offset;
  return source_->seek(rest_ + offset - std::min<std::uint64_t>(offset, front_.size()));
}

}  // namespace trackvault::player::audio_source_decoder
