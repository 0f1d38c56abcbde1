#include "trackvault/player/audio_source_decoder/id3.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "base/text.h"
#include "trackvault/player/audio_source_decoder/tags.h"

namespace trackvault::player::audio_source_decoder {

namespace {

constexpr std::size_t tag_header_length = 10;
constexpr std::size_t longest_content = 1 + 2 * longest_text;  // the encoding, and UTF-16

struct Text {
  std::string_view id, old_id;  // the old one is that of version 2.2
};
constexpr std::array<Text, 3> texts{{{"TIT2", "TT2"}, {"TPE1", "TP1"}, {"TALB", "TAL"}}};
using Contents = std::array<std::string, texts.size()>;  // each a text behind its encoding, or empty

// Big-endian. A tag's own length has seven bits in each byte, so that no byte looks like the start of a frame of sound.
std::size_t read_number(std::string_view bytes, int bits) {
  std::size_t number = 0;
  for (const char byte : bytes) number = number << bits | (static_cast<unsigned char>(byte) & ((1u << bits) - 1));
  return number;
}

std::string number(std::size_t value, int bits) {
  std::string bytes;
  for (int shift = 3 * bits; shift >= 0; shift -= bits) bytes += static_cast<char>(value >> shift & ((1u << bits) - 1));
  return bytes;
}

// For the same reason a zero may have been put behind every 0xff.
std::string without_inserted_zeros(std::string_view bytes) {
  std::string out;
  out.reserve(bytes.size());
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (i == 0 || bytes[i] != '\0' || bytes[i - 1] != '\xff') out += bytes[i];
  }
  return out;
}

// Or the tag's end, or its padding.
bool frame_begins_at(std::string_view frames, std::size_t place) {
  const auto is_of_id = [](char c) { return base::is_digit(c) || (c >= 'A' && c <= 'Z'); };
  return place == frames.size() ||
         (place < frames.size() && (frames[place] == '\0' || std::ranges::all_of(frames.substr(place, 4), is_of_id)));
}

struct Frame {
  std::string_view id, content;
  bool is_plain;  // neither packed, encrypted nor grouped
  bool has_inserted_zeros;
};

constexpr std::size_t frame_header_length(int version) { return version == 2 ? 6 : 10; }

// There must be more than a header.
Frame take_frame(std::string_view& frames, int version) {
  const std::size_t id_length = version == 2 ? 3 : 4, header_length = frame_header_length(version);
  const std::string_view header = frames.substr(0, header_length);
  const std::string_view size = header.substr(id_length, id_length);
  const std::size_t plain_length = read_number(size, 8);
  std::size_t length = version == 4 ? read_number(size, 7) : plain_length;
  // Some programs write the plain lengths of 2.3 into 2.4.
  if (!frame_begins_at(frames, header_length + length) && frame_begins_at(frames, header_length + plain_length)) {
    length = plain_length;
  }
  std::string_view content = frames.substr(header_length, length);
  frames.remove_prefix(header_length + content.size());

  const int flags = version == 2 ? 0 : header[9];
  const bool states_length = version == 4 && (flags & 1);
  if (states_length) content.remove_prefix(std::min<std::size_t>(4, content.size()));
  return {header.substr(0, std::min(id_length, header.find('\0'))), content,
          (flags & (version == 4 ? 0x4c : 0xe0)) == 0, version == 4 && (flags & 2)};
}

std::string small_tag(const Contents& contents) {
  std::string out;
  for (std::size_t i = 0; i < texts.size(); ++i) {
    if (!contents[i].empty())
      out.append(texts[i].id).append(number(contents[i].size(), 8)).append(2, '\0').append(contents[i]);
  }
  if (out.empty()) return "";
  return std::string("ID3\3\0\0", 6) + number(out.size(), 7) + out;
}

}  // namespace

std::size_t id3_tag_length(std::string_view bytes) {
  if (bytes.size() < tag_header_length || !bytes.starts_with("ID3")) return 0;
  const bool has_footer = (bytes[5] & 0x10) != 0;
  return tag_header_length + read_number(bytes.substr(6, 4), 7) + (has_footer ? tag_header_length : 0);
}

std::string id3_texts(std::string_view tag) {
  if (id3_tag_length(tag) == 0) return "";
  const int version = tag[3], flags = tag[5];
  const bool has_inserted_zeros = (flags & 0x80) != 0, has_more_header = version > 2 && (flags & 0x40);
  const bool is_packed = version == 2 && (flags & 0x40);
  if (version < 2 || version > 4 || is_packed) return "";
  std::string_view frames = tag.substr(tag_header_length);
  std::string restored;
  if (has_inserted_zeros && version < 4) frames = restored = without_inserted_zeros(frames);
  if (has_more_header) {  // since 2.4 its length counts itself
    const std::string_view size = frames.substr(0, 4);
    const std::size_t length = version == 4 ? read_number(size, 7) : 4 + read_number(size, 8);
    frames.remove_prefix(std::min(length, frames.size()));
  }

  Contents found;  // of each the first
  while (frames.size() > frame_header_length(version) && frames[0] != '\0') {
    const Frame frame = take_frame(frames, version);
    const auto* text =
        std::ranges::find_if(texts, [&](const Text& t) { return frame.id == t.id || frame.id == t.old_id; });
    if (text == texts.end() || !frame.is_plain) continue;
    std::string& content = found[static_cast<std::size_t>(text - texts.begin())];
    if (!content.empty()) continue;
    content = frame.content.substr(0, longest_content);
    if (frame.has_inserted_zeros || (has_inserted_zeros && version == 4)) content = without_inserted_zeros(content);
  }

  return small_tag(found);
}

std::string id3v1_texts(std::string_view tag) {
  constexpr std::size_t text_length = 30;
  Contents found;
  for (std::size_t i = 0; i < found.size(); ++i) {
    std::string_view text = tag.substr(3 + i * text_length, text_length);
    text = text.substr(0, text.find('\0'));
    text = text.substr(0, text.find_last_not_of(' ') + 1);
    if (!text.empty()) found[i] = "\3" + shown_text(text);  // in UTF-8
  }
  return small_tag(found);
}

}  // namespace trackvault::player::audio_source_decoder
