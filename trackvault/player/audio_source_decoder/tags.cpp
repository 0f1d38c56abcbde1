#include "trackvault/player/audio_source_decoder/tags.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstring>

#include "base/text.h"
#include "json/utf8.h"

namespace trackvault::player::audio_source_decoder {

namespace {

bool is_beyond_ascii(char c) { return c & 0x80; }

// Not in the middle of a character.
std::string_view cut(std::string_view text) {
  std::size_t end = std::min(text.size(), longest_text);
  while (end > 0 && end < text.size() && (text[end] & 0xc0) == 0x80) --end;
  return text.substr(0, end);
}

// A tag or a station may have cut the text, in the middle of its last character.
std::optional<std::string_view> as_utf8(std::string_view text) {
  if (json::is_utf8(text)) return text;
  for (int bytes = 1; bytes < 4 && !text.empty(); ++bytes) {
    text.remove_suffix(1);
    if (json::is_utf8(text) && std::ranges::any_of(text, is_beyond_ascii)) return text;
  }
  return std::nullopt;
}

std::string from_windows_1252(std::string_view text) {
  // From 0x80 on. Behind these the numbers are those of Unicode.
  static constexpr std::array<std::string_view, 32> own{"€", "�", "‚", "ƒ", "„", "…", "†", "‡", "ˆ", "‰", "Š",
                                                        "‹", "Œ", "�", "Ž", "�", "�", "‘", "’", "“", "”", "•",
                                                        "–", "—", "˜", "™", "š", "›", "œ", "�", "ž", "Ÿ"};
  std::string utf8;
  for (const char c : text) {
    const auto byte = static_cast<unsigned char>(c);
    if (byte < 0x80) {
      utf8 += c;
    } else if (byte < 0x80 + own.size()) {
      utf8 += own[byte - 0x80];
    } else {
      utf8 += {static_cast<char>(0xc0 | byte >> 6), static_cast<char>(0x80 | (byte & 0x3f))};
    }
  }
  return utf8;
}

}  // namespace

std::string shown_text(std::string_view text) {
  text = cut(text);
  if (const auto utf8 = as_utf8(text)) return std::string(*utf8);
  return std::string(cut(from_windows_1252(text)));
}

Tags read_vorbis_comment(std::string_view comment) {
  const auto take = [&](std::size_t length) {
    const std::string_view taken = comment.substr(0, length);
    comment.remove_prefix(taken.size());
    return taken;
  };
  const auto take_number = [&] {
    std::uint32_t number = 0;
    const std::string_view bytes = take(sizeof number);
    std::memcpy(&number, bytes.data(), bytes.size());
    return number;
  };

  Tags tags;
  take(take_number());  // the encoder's name
  for (std::uint32_t left = take_number(); left > 0 && !comment.empty(); --left) {
    std::string_view value = take(take_number());
    const std::string_view key = base::take_until('=', value);
    if (base::equals_ignoring_case(key, "title")) tags.title = shown_text(value);
    if (base::equals_ignoring_case(key, "artist")) tags.artist = shown_text(value);
    if (base::equals_ignoring_case(key, "album")) tags.album = shown_text(value);
  }
  return tags;
}

}  // namespace trackvault::player::audio_source_decoder
