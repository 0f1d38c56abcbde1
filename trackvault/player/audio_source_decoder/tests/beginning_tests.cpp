// What may stand in front of the sound, and how little of it reaches the decoding library.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "trackvault/player/audio_source_decoder/id3.h"
#include "trackvault/player/audio_source_decoder/tests/fixture.h"

namespace trackvault::player::audio_source_decoder {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;

std::string number(std::size_t value, int bytes, int bits = 8) {
  std::string out;
  while (bytes-- > 0) out += static_cast<char>(value >> (bytes * bits) & ((1u << bits) - 1));
  return out;
}

std::string tag(int version, int flags, const std::string& frames) {
  return "ID3" + number(version, 1) + "\0"s + number(flags, 1) + number(frames.size(), 4, 7) + frames;
}

std::string frame(int version, const std::string& id, const std::string& content, int flags = 0) {
  if (version == 2) return id + number(content.size(), 3) + content;
  return id + number(content.size(), 4, version == 4 ? 7 : 8) + number(flags, 2) + content;
}

std::string with_zeros_inserted(const std::string& text) {
  std::string out;
  for (const char c : text) out += c == '\xff' ? "\xff\0"s : std::string(1, c);
  return out;
}

std::string sound() {
  const std::string tone = content("tone.mp3");
  return tone.substr(id3_tag_length(tone));
}

// A picture in front, which has to be passed over exactly.
TEST(Id3, EveryFormGivesItsTextsAndTheSoundBehindIt) {
  const std::string picture = "\0image/png\0\3\0"s + std::string(300, '\xff'), latin = "\0\xdcnal"s,
                    utf16 = "\1\xff\xfe\xdc\0n\0a\0l\0"s, big_endian = "\1\xfe\xff\0\xdc\0n\0a\0l"s,
                    utf16_be = "\2\0\xdc\0n\0a\0l"s, utf8 = "\3\xc3\x9cnal"s;
  const auto texts = [&](int version, const std::string& text) {
    if (version == 2) return frame(2, "PIC", picture) + frame(2, "TT2", text) + frame(2, "TP1", text);
    return frame(version, "APIC", picture) + frame(version, "TIT2", text) + frame(version, "TPE1", text);
  };
  const std::string frame_by_frame = frame(4, "APIC", with_zeros_inserted(picture), 2) +
                                     frame(4, "TIT2", with_zeros_inserted(utf16), 2) + frame(4, "TPE1", utf8);
  const std::string plain_lengths = "APIC" + number(picture.size(), 4) + "\0\0"s + picture + frame(4, "TIT2", utf8) +
                                    frame(4, "TPE1", "\0\0\0\5"s + utf8, 1);
  const std::pair<const char*, std::string> tags[] = {
      {"2.2", tag(2, 0, texts(2, latin))},
      {"2.2, UTF-16", tag(2, 0x80, with_zeros_inserted(texts(2, utf16)))},
      {"2.3", tag(3, 0, texts(3, latin))},
      {"2.3, big-endian", tag(3, 0, texts(3, big_endian))},
      {"2.3, zeros inserted", tag(3, 0x80, with_zeros_inserted(texts(3, utf16)))},
      {"2.3, more header", tag(3, 0x40, "\0\0\0\6\0\0\0\0\0\0"s + texts(3, utf16))},
      {"2.4", tag(4, 0, texts(4, utf8) + std::string(2000, '\0'))},
      {"2.4, UTF-16BE", tag(4, 0, texts(4, utf16_be))},
      {"2.4, zeros inserted", tag(4, 0, frame_by_frame)},
      {"2.4, more header", tag(4, 0x40, "\0\0\0\6\1\0"s + texts(4, utf8))},
      {"2.4, footer", tag(4, 0x10, texts(4, utf8)) + "3DI\4\0\x10\0\0\0\0"s},
      {"2.4, lengths of 2.3", tag(4, 0, plain_lengths)},
      {"one behind the other", tag(4, 0, texts(4, utf8)) + tag(3, 0, frame(3, "TIT2", "\0Other"s))},
      {"much padding", tag(4, 0, texts(4, utf8)) + std::string(100'000, '\0')},
  };
  const auto frames = play(sound()).frames;
  ASSERT_FALSE(frames.empty());
  for (const auto& [name, text] : tags) {
    const Played played = play(text + sound());
    EXPECT_THAT(played.tags, ElementsAre(Tags{"\u00dcnal", "\u00dcnal", {}})) << name;
    EXPECT_TRUE(played.frames == frames) << name;
  }
}

TEST(Id3, PackedTextsAreLeftAloneWhereverTheyStand) {
  const std::string packed = "\0\0\0\7\x78\xda\x63\x08\x48\x4c\xce\x4e\x4d\x01\x00\x07\xc7\x02\x49"s;  // "\0Packed"
  const std::string title = tag(4, 0, frame(4, "TIT2", packed, 9)), artist = tag(4, 0, frame(4, "TPE1", "\0Band"s));
  const std::string wave = wav(1, 48000, std::vector<std::int16_t>(5000));
  const auto chunk = [](const std::string& text) {
    std::string out = "id3 ";
    append<std::uint32_t>(out, text.size());
    return out + text + std::string(text.size() % 2, '\0');
  };
  const std::pair<const char*, std::string> files[] = {
      {"MPEG audio", title + artist + sound()},
      {"a wave file", title + artist + wave},
      {"its chunk in front", wave.substr(0, 12) + chunk(title) + chunk(artist) + wave.substr(12)},
      {"its chunk behind", wave + chunk(title) + chunk(artist)},
  };
  for (const auto& [name, file] : files) {
    for (const auto& end : {std::optional<DecoderError>(), std::optional(DecoderError{})}) {
      const Played played = play(file, end);
      EXPECT_FALSE(played.frames.empty()) << name;
      for (const Tags& tags : played.tags) EXPECT_EQ(tags, (Tags{{}, "Band", {}})) << name;
      EXPECT_EQ(played.tags.size(), !end || name != std::string_view("its chunk behind")) << name;
    }
  }
}

TEST(Wave, ALongCommentCostsNoOtherText) {
  const auto chunk = [](const std::string& id, const std::string& content) {
    std::string out = id;
    append<std::uint32_t>(out, content.size());
    return out + content;
  };
  const std::string list = chunk("LIST", "INFO" + chunk("ICMT", std::string(100'000, 'x')) + chunk("INAM", "Long"));
  const std::string wave = wav(1, 48000, std::vector<std::int16_t>(5000));
  EXPECT_THAT(play(wave.substr(0, 12) + list + wave.substr(12)).tags, ElementsAre(Tags{"Long", {}, {}}));
}

TEST(Texts, AreReadAsUtf8OrElseAsWindows1252) {
  const std::pair<std::string, std::string> cases[] = {
      {"D\xc3\xb6rr", "D\u00f6rr"}, {"D\xf6rr", "D\u00f6rr"},
      {"Caf\xe9", "Caf\u00e9"},     {"\x93Live\x94 \x80 \x81", "\u201cLive\u201d \u20ac \ufffd"},
      {"\xff\xfe", "\u00ff\u00fe"}, {"D\xc3\xb6rr \xe2\x80", "D\u00f6rr "},  // cut by whoever wrote it
  };
  for (const auto& [text, shown] : cases) EXPECT_EQ(shown_text(text), shown);
}

TEST(Texts, AreCutBetweenTwoCharacters) {
  std::string text = "x";
  while (text.size() < 100'000) text += "\u00dc";
  const Played played = play(tag(3, 0, frame(3, "TIT2", "\3" + text)) + sound());
  EXPECT_THAT(played.tags, ElementsAre(Tags{text.substr(0, 4095), {}, {}}));
}

TEST(Beginning, EndsBeforeItFillsTheMemory) {
  std::string file = content("tone.flac").substr(0, 42);
  file[4] = 0;                                                                        // more blocks follow
  for (int i = 0; i < 3; ++i) file += "\6\xff\xff\xff" + std::string(0xffffff, 'x');  // pictures
  EXPECT_EQ(play(std::move(file)).error->kind, DecoderError::Kind::RefusedPotentiallyMalicious);
}

}  // namespace
}  // namespace trackvault::player::audio_source_decoder
