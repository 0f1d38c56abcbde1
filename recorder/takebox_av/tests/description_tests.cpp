#include <gmock/gmock.h>

#include "base/tests/support.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/parameter_files.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/encryption/key_texts.h"
#include "recorder/takebox_av/outputs/codec_parameters.h"
#include "recorder/takebox_av/outputs/track_description.h"
#include "recorder/takebox_av/tests/support.h"

namespace recorder {
namespace {

using testing::Pair;

std::string bytes_of(std::string_view hex) {
  Bytes bytes(hex.size() / 2);
  decode_hex(hex, bytes);
  return {bytes.begin(), bytes.end()};
}

// From a text of 0 and 1 with blanks between the fields.
std::string bits_of(std::string text) {
  text = without_characters(text, " ") + "10000000";
  std::string bytes;
  for (std::size_t at = 0; at + 8 <= text.size(); at += 8) bytes += std::stoi(text.substr(at, 8), nullptr, 2);
  return bytes + '\0';
}

TEST(TrackDescription, VideoCodecs) {
  const std::string av1_tail = " 0000 0000 00 0 000 0000 0 1 1 000";  // from the frame size to the bit depth
  const std::string timing = "1" + std::string(64, '0') + " 1 00111 1 00001" + std::string(42, '0');
  const struct {
    const char* mime_type;
    std::string extradata, codec;
  } cases[] = {
      {"video/x-h264", bytes_of("014d401fffe1"), "avc1.4D401F"},
      {"video/x-h264", bytes_of("0000000167640028"), "avc1.640028"},
      {"video/x-h264", bytes_of("0000016742c01e"), "avc1.42C01E"},
      {"video/x-h264", bytes_of("00000001676400"), "avc1"},
      {"video/x-h265", "", "hev1"},
      {"video/x-vp8", "", "octet-stream"},
      {"video/x-av1", bytes_of("0a0b00000042abbfc3732be401"), "av01.0.08M.08"},
      {"video/x-av1", bits_of("00001000 010 0 0 0 0 00000 000000000000 01101 1" + av1_tail + " 1 1"), "av01.2.13H.12"},
      {"video/x-av1",
       bits_of("00001000 000 0 0 " + timing + " 1 00000 000000000000 01101 1 1 00000 1 0000" + av1_tail + " 1"),
       "av01.0.13H.10"},
      {"video/x-av1", bits_of("00001000 001 1 1 00100 0000 0000 00 000 000 0"), "av01.1.04M.08"},
      {"video/x-av1", bytes_of("0a0b00000042ab"), "av01"},
      {"video/x-av1", bytes_of("8a0b00000042abbfc3732be401"), "av01"},
      {"video/x-av1", bytes_of("1200"), "av01"},
  };
  for (const auto& [type, extradata, codec] : cases) {
    const auto video = settings_of({{"mimetype", type}, {"extradata", extradata}});
    takebox_av_parameters parameters{.container_format = "matroska", .video_settings = video.get()};
    EXPECT_EQ(mime_type(parameters, {true, false}), "video/x-matroska; codecs=\"" + codec + '"');
  }
}

TEST(TrackDescription, SeparateTracksAndOneForAll) {
  const auto video = settings_of({{"mimetype", "video/x-h264"},
                                  {"extradata", bytes_of("01640028")},
                                  {"width", "640"},
                                  {"height", "480"},
                                  {"frameratenum", "30000"},
                                  {"framerateden", "1001"}});
  const auto audio = settings_of({{"mimetype", "audio/mpeg"},
                                  {"extradata", bytes_of("1210")},
                                  {"samplerate", "44100"},
                                  {"bitrate", "64000"},
                                  {"nbrofchannels", "2"}});
  takebox_av_parameters parameters{.container_format = "cmaf",
                                   .segment_duration_desired_s = 15,
                                   .video_settings = video.get(),
                                   .audio_settings = audio.get(),
                                   .separate_tracks = 1};
  const auto text = [&] {
    glib_support::Packing packing;
    const auto tracks = glib_support::share(
        glib_support::BusValue<std::vector<TrackDescription>>::pack(packing, describe_tracks(parameters)));
    return std::string(glib_support::Text(g_variant_print(tracks.get(), false)).get());
  };
  EXPECT_EQ(text(),
            R"([('V1', '1', 'video/mp4; codecs="avc1.640028"', 15000, true, {'videoresolution': '640x480', )"
            R"('videowidth': '640', 'videoheight': '480', 'videoframeratefraction': '30000:1001', )"
            R"('videoframerate': '29.97', 'videochannel': '1', 'videobitrate': '0', 'mediatype': 'm4v', )"
            R"('containertype': 'cmaf'}), ('A1', '1', 'audio/mp4; codecs="mp4a.40.2"', 15000, false, )"
            R"({'audiobitrate': '64', 'audiobitspersec': '64000', 'audiosamplerate': '44', )"
            R"('audiosamplespersec': '44100', 'audionbrofchannels': '2', 'audiochannel': '1', 'mediatype': 'm4a', )"
            R"('containertype': 'cmaf'})])");
  parameters.container_format = "mp4";
  parameters.separate_tracks = 0;
  parameters.force_duration_s = 10;
  EXPECT_THAT(text(),
              testing::StartsWith(R"([('V1', '1', 'video/mp4; codecs="avc1.640028, mp4a.40.2"', 10000000, true)"));
}

TEST(Texts, TimesAndOptions) {
  EXPECT_EQ(format_utc_time_ms(1706745599123999), "20240131T235959.123Z");
  EXPECT_EQ(format_compact_time(1706745599003000), "20240131235959003");
  EXPECT_EQ(format_segment_name(INT64_MAX), "99991231_235959");
  EXPECT_THAT(split_options("a=1&b&c=x=y&&a=2"), testing::ElementsAre(Pair("a", "2"), Pair("c", "x=y")));
  EXPECT_EQ(options_for_readers("mediadbus=a&video=0&mediadbus-object=b&audio=1&mediadbus-interface=c"),
            "audio=1&video=0");
}

TEST(ParameterFiles, WhetherAudioIsRecorded) {
  constexpr const char* one_source =
      "# a comment\n[AudioSource.A0]\nAudioSupport = no\n[AudioSource.A1]\nAudioSupport=true";
  const struct {
    const char *count, *sources, *configuration, *options;
    bool used;
  } cases[] = {
      {"2", one_source, "Enabled=yes\nSource=1\nSource=0", "", true},
      {"2", one_source, "Enabled=yes\nSource=4294967297", "noaudio=0", true},
      {"2", one_source, "Enabled=yes\nSource=1", "video=0&audio=0", false},
      {"2", one_source, "Enabled=no\nSource=1", "audio=1", true},
      {"2", one_source, "Enabled=True\nSource=1", "", false},
      {"2", one_source, "Enabled=yes\nSource=1x", "", false},
      {"2", one_source, "Enabled=yes\nSource=-1", "", false},
      {"2", one_source, "Enabled=yes\nSource=2", "", false},
      {"2", one_source, nullptr, "audio=1", false},
      {"1", one_source, "", "audio=1", false},
      {"1001", one_source, "", "audio=1", false},
      {"2", "[AudioSource.A1]\nAudioSupport=yes", "", "audio=1", false},
      {"2", "[AudioSource.A0]\nAudioSupport=yes\nnonsense", "", "audio=1", false},
  };
  for (const auto& row : cases) {
    const base::TemporaryDirectory folder;
    const AudioFiles files{folder / "defaults", folder / "configurations", folder / "sources"};
    base::write_text(files.defaults, std::string("[Audio]\r\nNbrOfConfigs=") + row.count + "\r\n");
    base::write_text(files.sources, row.sources);
    if (row.configuration) base::write_text(files.configurations, std::string("[Audio.A1]\n") + row.configuration);
    EXPECT_EQ(is_audio_used(row.options, files), row.used) << "case " << &row - cases;
  }
}

}  // namespace
}  // namespace recorder
