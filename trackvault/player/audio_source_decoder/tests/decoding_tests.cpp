// Real containers and codecs, and what stations and damaged files make of them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

#include "audio_common/tests/support.h"
#include "trackvault/player/audio_source_decoder/file_info.h"
#include "trackvault/player/audio_source_decoder/id3.h"
#include "trackvault/player/audio_source_decoder/packet.h"
#include "trackvault/player/audio_source_decoder/probe.h"
#include "trackvault/player/audio_source_decoder/tests/fixture.h"

namespace trackvault::player::audio_source_decoder {
namespace {

using enum DecoderError::Kind;

// A file whose card is pulled after so many bytes were read.
class PulledSource final : public MediaSource {
 public:
  PulledSource(std::string text, std::size_t bytes, bool& was_missed)
      : file_(std::move(text), std::nullopt), left_(bytes), was_missed_(was_missed) {}
  std::expected<std::size_t, DecoderError> read(std::span<std::byte> buffer) override {
    was_missed_ = left_ == 0;
    if (was_missed_) return std::unexpected(DecoderError{FetchEncodedAudio, "Input/output error"});
    const auto count = file_.read(buffer.first(std::min(buffer.size(), left_)));
    left_ -= *count;
    return count;
  }
  std::optional<std::uint64_t> length() const override { return file_.length(); }
  bool seek(std::uint64_t offset) override { return file_.seek(offset); }

 private:
  TextSource file_;
  std::size_t left_;
  bool& was_missed_;
};

// Of the left side, in its middle half, where no encoder's padding is.
int frequency(std::span<const StereoFrame> frames) {
  const auto middle = frames.subspan(frames.size() / 4, frames.size() / 2);
  int crossings = 0;
  for (std::size_t i = 1; i < middle.size(); ++i) crossings += middle[i - 1].left < 0 && middle[i].left >= 0;
  return static_cast<int>(crossings * 48000 / middle.size());
}

TEST(Decoding, PcmComesOutUnchangedAndOfManyChannelsTheFirstTwo) {
  const std::vector<StereoFrame> mono{{1, 1}, {-32768, -32768}, {32767, 32767}};
  EXPECT_EQ(play(wav(1, 48000, {1, -32768, 32767})).frames, mono);
  const std::vector<StereoFrame> of_five{{1, 2}, {6, 7}};
  EXPECT_EQ(play(wav(5, 48000, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10})).frames, of_five);
}

TEST(Decoding, ARateThatWouldFillTheMemoryIsRefused) {
  EXPECT_EQ(play(wav(1, 500, {1, 2, 3})).error, (DecoderError{Unsupported, "sample rate too low"}));
}

TEST(Decoding, EveryCodecGivesItsTone) {
  for (const char* name : {"tone.mp3", "tone.opus"}) {
    const Played played = play(content(name));
    EXPECT_EQ(played.error, std::nullopt) << name;
    EXPECT_NEAR(frequency(played.frames), 440, 3) << name;
  }
}

TEST(Decoding, WhatIsNoFrameOfMpegAudioIsSkipped) {
  const std::string tone = content("tone.mp3");
  const std::size_t frames = play(tone).frames.size();
  const std::string junk(3000, 'x'), padding(4000, '\0');
  const Played padded = play(tone + padding);
  EXPECT_EQ(padded.error, std::nullopt);
  EXPECT_EQ(padded.frames.size(), frames);
  const Played damaged = play(tone.substr(0, 3000) + junk + tone.substr(3000));
  EXPECT_EQ(damaged.error, std::nullopt);
  EXPECT_GT(damaged.frames.size(), frames * 9 / 10);
}

// With its header and its footer, around a picture's worth of noise.
std::string ape_tag(std::size_t size) {
  std::mt19937 random(1);
  std::string item;
  append<std::uint32_t>(item, size);
  append<std::uint32_t>(item, 2);
  item += std::string("Cover") + '\0';
  while (size-- > 0) item += static_cast<char>(random());
  const auto frame = [&item](std::uint32_t flags) {
    std::string out = "APETAGEX";
    for (const std::size_t field : {2000ul, item.size() + 32, 1ul, std::size_t{flags}, 0ul, 0ul}) {
      append<std::uint32_t>(out, field);
    }
    return out;
  };
  return frame(0xa0000000) + item + frame(0x80000000);
}

TEST(Decoding, TagsBehindTheLastFrameAreNoDamage) {
  const std::string id3 = "TAG" + std::string(125, 'x');
  for (const char* name : {"tone.flac", "tone.mp3", "tone.opus"}) {
    const std::string file = content(name);
    const auto frames = play(file).frames;
    for (const std::string& tags : {id3, ape_tag(20), ape_tag(20) + id3, ape_tag(300'000) + id3}) {
      const Played played = play(file + tags);
      EXPECT_EQ(played.error, std::nullopt) << name << " " << tags.size();
      EXPECT_TRUE(played.frames == frames) << name << " " << tags.size() << ": " << played.frames.size();
    }
  }
  for (const char* name : {"tone.flac", "tone.mp3"}) {
    const std::string file = content(name);
    for (std::size_t cut = 1; cut < 400; cut += 7) {
      EXPECT_EQ(play(file.substr(0, file.size() - cut) + id3).error, std::nullopt) << name << " " << cut;
    }
  }
}

TEST(Decoding, DamageHasSoundBehindIt) {
  std::string file = content("tone.flac");
  file.replace(file.size() / 2, 200, 200, '\xff');
  EXPECT_TRUE(play(file).error);
}

TEST(Decoding, AFileThatCannotBeReadToItsEndIsNeverDamaged) {
  const std::pair<std::string, std::string> files[] = {{"flac", content("tone.flac")},
                                                       {"mp3", content("tone.mp3")},
                                                       {"opus", content("tone.opus")},
                                                       {"ogg", content("two_songs.ogg")},
                                                       {"wav", wav(2, 48000, std::vector<std::int16_t>(2000, 1))}};
  for (const auto& [name, file] : files) {
    bool was_missed = true;
    for (std::size_t bytes = 0; was_missed; bytes += 61) {
      const auto error = play(std::make_unique<PulledSource>(file, bytes, was_missed)).error;
      EXPECT_EQ(error ? error->kind : FetchEncodedAudio, FetchEncodedAudio) << name << " " << bytes << error->text;
    }
  }
}

TEST(Decoding, AStreamIsJoinedAnywhereAndPlaysUpToItsFailure) {
  const DecoderError failure{FetchEncodedAudio, "connection reset"};
  const Played joined = play(content("tone.mp3").substr(1111), failure);
  EXPECT_EQ(joined.error, failure);
  EXPECT_GT(joined.frames.size(), 48000u);
}

// So many frames keep their header only.
std::string spoiled_tone(int frames) {
  std::string tone = content("tone.mp3");
  std::size_t place = 10 + 72;  // behind its tag
  for (int frame = 0; frame < 10 + frames; ++frame) {
    const auto header = read_mpeg_frame_header(std::as_bytes(std::span(tone).subspan(place)));
    if (frame >= 10) tone.replace(place + 4, header->bytes - 4, header->bytes - 4, '\xff');
    place += header->bytes;
  }
  return tone;
}

TEST(Decoding, AStreamGoesOnBehindAFewBadFrames) {
  const DecoderError failure{FetchEncodedAudio, "connection reset"};
  const Played one = play(spoiled_tone(1), failure);
  EXPECT_EQ(one.error, failure);
  EXPECT_GT(one.frames.size(), 60'000u);
  EXPECT_EQ(play(spoiled_tone(20), failure).error->kind, ProbableDataCorruption);
}

TEST(Decoding, AStreamOfManyBytesIsFetchedForThreeSecondsToo) {
  const DecoderError failure{FetchEncodedAudio, "connection reset"};
  auto stream = std::make_unique<TextSource>(wav(2, 48000, std::vector<std::int16_t>(5 * 96000)), failure);
  auto decoder = open_and_prefetch_blocking(std::move(stream), std::chrono::seconds(3), {});
  ASSERT_TRUE(decoder);
  std::size_t bytes = 0;
  for (const auto& packet : decoder->queued_packets()) bytes += packet->bytes().size();
  EXPECT_GE(bytes, 3u * 192000);
}

TEST(Decoding, ALongPacketIsConvertedInPieces) {
  auto source = std::make_unique<TextSource>(content("two_songs_flac.ogg"), std::nullopt);
  auto decoder = AudioSourceDecoder::open(std::move(source), "", {});
  ASSERT_TRUE(decoder);
  std::size_t samples = 0;
  for (auto block = decoder->decode(); block && *block; block = decoder->decode()) {
    EXPECT_LE((*block)->left.size(), 4096u);
    samples += (*block)->left.size();
  }
  EXPECT_EQ(samples, 96000u);
}

TEST(Decoding, ASongAfterTheOtherInOneStreamBringsItsOwnFormAndTags) {
  const Played played = play(content("two_songs.ogg"));
  EXPECT_EQ(played.error, std::nullopt);
  const std::span<const StereoFrame> frames = played.frames;
  EXPECT_NEAR(frequency(frames.first(frames.size() / 2)), 440, 5);
  EXPECT_NEAR(frequency(frames.subspan(frames.size() / 2)), 880, 5);
  EXPECT_THAT(played.tags, testing::ElementsAre(Tags{"First song", {}, {}}, Tags{"Second song", {}, {}}));
  EXPECT_THAT(play(content("two_songs_flac.ogg")).tags,
              testing::ElementsAre(Tags{"First song", {}, {}}, Tags{"Second song", "Band", {}}));
}

// The first ends with an empty packet; the second's header lowers it by 12 dB.
TEST(Decoding, OpusSongsFollowEachOtherEachAsLoudAsItsHeaderSays) {
  const DecoderError failure{FetchEncodedAudio, "connection reset"};
  for (const auto& end : {std::optional<DecoderError>(), std::optional(failure)}) {
    const Played played = play(content("two_songs_opus.ogg"), end);
    EXPECT_EQ(played.error, end);
    ASSERT_GT(played.frames.size(), 90'000u);
    const auto peak = [&](std::size_t begin) {
      return std::ranges::max(std::span(played.frames).subspan(begin, 24'000), {}, &StereoFrame::left).left;
    };
    EXPECT_NEAR(peak(12'000), 4 * peak(60'000), 400);
  }
}

TEST(Decoding, AnEmptyOpusPacketEndsNoFileWhereMoreOfThatMustBeRead) {
  const std::string songs = content("two_songs_opus.ogg");
  const std::size_t last_page = songs.size() - 28;
  const std::string gap(31'000, ' ');  // puts that page behind the first 32 KB
  const Played played = play(songs.substr(0, last_page) + gap + songs.substr(last_page) + songs + gap);
  EXPECT_EQ(played.error, std::nullopt);
  EXPECT_GT(played.frames.size(), 180'000u);
}

TEST(Decoding, WhatIsNoSoundFileIsAnError) {
  EXPECT_EQ(play(std::string(100'000, ' ')).error, (DecoderError{Unsupported, "no suitable format reader found"}));
  EXPECT_EQ(play("").error, (DecoderError{Unsupported, "no suitable format reader found"}));
  const std::string tone = content("two_songs.ogg");
  EXPECT_TRUE(play(tone.substr(0, 100)).error);
}

TEST(FileInfo, TellsTagsAndLength) {
  const FileInfo info = read_file_info(data_folder + "tone.mp3");
  EXPECT_EQ(info.tags, (Tags{"Tone", "Generator", {}}));
  EXPECT_EQ(info.duration, std::chrono::seconds(1));
  // Of a tag that occurs twice the last one counts, whatever its value holds.
  EXPECT_EQ(read_file_info(data_folder + "two_artists.flac").tags, (Tags{"One; Two", "Last", {}}));
  const std::string flac = content("two_artists.flac"), seek_table = "\3" + std::string("\1\0\2", 3);
  EXPECT_THAT(play(flac.substr(0, 42) + seek_table + std::string(0x10002, '\xff') + flac.substr(42)).tags,
              testing::ElementsAre(Tags{"One; Two", "Last", {}}));
  EXPECT_EQ(read_file_info(data_folder + "missing.mp3").duration, std::nullopt);
}

// The length of MPEG audio is estimated from the file's.
TEST(FileInfo, TagsBehindTheSoundGiveTheirTextsAndAddNoLength) {
  const audio_common::TemporaryDirectory folder;
  const std::string tone = content("tone.mp3"), sound = tone.substr(id3_tag_length(tone));
  std::string id3 = "TAGCaf\xe9" + std::string(26, ' ') + "Band";
  id3.resize(id3v1_length);
  const std::pair<std::string, Tags> files[] = {{sound + ape_tag(300'000), {}},
                                                {sound + ape_tag(300'000) + id3, {"Caf\u00e9", "Band", {}}},
                                                {tone + id3, {"Tone", "Generator", {}}}};
  for (const auto& [file, tags] : files) {
    audio_common::write_text(folder / "file.mp3", file);
    const FileInfo info = read_file_info(folder / "file.mp3");
    EXPECT_EQ(info.tags, tags) << file.size();
    EXPECT_EQ(info.duration, std::chrono::seconds(1)) << file.size();
  }
}

// FFmpeg writes a byte rate for ADPCM that isn't the file's.
TEST(FileInfo, AWrongByteRateAddsNoLength) {
  constexpr std::uint32_t blocks = 250;  // 31.8 s
  std::string file = "RIFF----WAVEfmt ";
  append<std::uint32_t>(file, 20);
  for (const std::uint16_t value : {17, 2, 8000, 0, 16000, 0, 1024, 4, 2, 1017}) append(file, value);
  file += "fact";
  append<std::uint32_t>(file, 4);
  append<std::uint32_t>(file, blocks * 1017);
  file += "data";
  append<std::uint32_t>(file, blocks * 1024);
  file.resize(file.size() + blocks * 1024);
  const audio_common::TemporaryDirectory folder;
  audio_common::write_text(folder / "file.wav", file);
  EXPECT_EQ(read_file_info(folder / "file.wav").duration, std::chrono::seconds(31));
}

TEST(FileInfo, TheFilesTitleCountsBeforeItsTracksName) {
  EXPECT_EQ(read_file_info(data_folder + "named_track.mka").tags.title, "Song");
}

TEST(FileInfo, EstimatesNoLengthOfWhatIsNotPlayed) {
  std::string file = wav(2, 48000, std::vector<std::int16_t>(2 * 96000));
  const audio_common::TemporaryDirectory folder;
  const std::pair<std::string, std::optional<std::chrono::seconds>> formats[] = {
      {std::string("\1\0", 2), std::chrono::seconds(2)}, {std::string("\0\x20", 2), std::nullopt}};  // PCM, AC-3
  for (const auto& [format, length] : formats) {
    audio_common::write_text(folder / "file", file.replace(20, 2, format));
    EXPECT_EQ(read_file_info(folder / "file").duration, length);
  }
}

}  // namespace
}  // namespace trackvault::player::audio_source_decoder
