#include <gtest/gtest.h>

#include "json/json.h"
#include "trackvault/player/lib_asound_conf_parser.h"
#include "trackvault/player/player_main.h"
#include "trackvault/player/sink_device.h"

namespace trackvault::player {
namespace {

using alsa_direct_syscalls::ChannelLayout;

TEST(AsoundConf, ReadsItsOwnFormOnly) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "{}"},
      {"pcm.dev.slave.pcm hw:1,0,3\npcm.dev.slave.rate 48000",
       R"({"pcm":{"dev":{"slave":{"pcm":"hw:1,0,3","rate":48000}}}})"},
      {"pcm { dev { slave { rate 48000 } } }", R"({"pcm":{"dev":{"slave":{"rate":48000}}}})"},
      {"a.b 2 a 1", R"({"a":1})"},
      {"a 1 a.b 2", "can't create keys in existing non-object"},
      {"a [ 1 -7 +7 007 .5 inf - x ]", R"({"a":[1,-7,7,7,0.5,null,"-","x"]})"},
      {"a 9223372036854775808", R"({"a":9.223372036854775807e18})"},
      {R"(a 'it\'s here')", R"({"a":"it's here"})"},
      {"a 'open", "quoted string ends with EOF"},
      {"a", "key with no value"},
      {"a ", "unexpected lookahead parsing value"},
      {"a \"b\"", "unexpected lookahead parsing value"},
      {"x { a 1}", "consume EOF"},
      {"}", "parser did not consume all input."},
  };
  for (const auto& [text, expected] : cases) {
    const auto read = lib_asound_conf_parser::parse(text);
    if (!read) {
      EXPECT_EQ(read.error(), expected) << text;
    } else {
      EXPECT_EQ(json::Value(*read), json::read<json::Value>(std::string_view(expected)).value()) << text;
    }
  }
}

std::string conf(std::string_view device, std::string_view format, int rate, int channels, std::string_view slave) {
  return fmt::format("pcm.{} {{ type plug slave {{ pcm {} format {} rate {} channels {} }} }}", device, slave, format,
                     rate, channels);
}

TEST(SinkDevice, ComesFromItsEntry) {
  const auto mono = read_pcm_config(conf("source3", "S16_LE", 48000, 1, "hw:1,0,3"), "source3");
  ASSERT_TRUE(mono) << mono.error();
  EXPECT_EQ(mono->subdevice, 3u);
  EXPECT_EQ(mono->channel_layout, ChannelLayout::Mono);

  const std::pair<std::string, const char*> faults[] = {
      {conf("source3", "S16_LE", 48000, 2, "hw:1,0,4"),
       "assertion failed: slave_pcm.ends_with(expected_loopback_number)"},
      {conf("source3", "S16_LE", 48000, 6, "hw:1,0,3"), "Can't handle output to 6 channels."},
      {conf("source3", "S16_LE", 44100, 2, "hw:1,0,3"), "assertion failed: 44100 == 48000"},
      {conf("source3", "S16_LE", 48000, 2, "plug3"), "assertion failed: slave_pcm.starts_with(\"hw:\")"},
      {conf("source4", "S16_LE", 48000, 2, "hw:1,0,3"), "no slave of pcm.source3 in asound.conf"},
  };
  for (const auto& [text, error] : faults) EXPECT_EQ(read_pcm_config(text, "source3").error(), error);
}

TEST(ProcessName, IsCutAtACharacter) {
  EXPECT_EQ(process_name("bar"), "tk-player-bar");
  EXPECT_EQ(process_name("lounge"), "tk-player-loung");
  EXPECT_EQ(process_name("cafés"), "tk-player-café");
  EXPECT_EQ(process_name("kaffé"), "tk-player-kaff");
}

}  // namespace
}  // namespace trackvault::player
