#include <gmock/gmock.h>

#include "dovedez/main/options.h"

namespace dovedez::main {
namespace {

using Words = std::vector<std::string_view>;

TEST(Options, AreReadOnEveryLevel) {
  const Options options = parse_args("p", Words{"-d", "test", "-b300", "setled-readbutton", "mute", "+20"}).value();
  EXPECT_TRUE(options.debug);
  EXPECT_EQ(options.command, Command::test);
  EXPECT_EQ(options.baud_rate, 300);
  EXPECT_EQ(options.test_command, TestCommand::setled_readbutton);
  EXPECT_THAT(options.leds, testing::ElementsAre("mute"));
  EXPECT_EQ(options.timeout, 20);
  EXPECT_EQ(parse_args("p", Words{"test"}).value().test_command, std::nullopt);
}

TEST(Options, SayWhatIsWrong) {
  const std::pair<Words, std::string> cases[] = {
      {{"foo"}, "unrecognized command `foo`"},
      {{"test", "client"}, "unrecognized command `client`"},
      {{"client", "-d"}, "unrecognized option `-d`"},
      {{"detect", "now"}, "unexpected free argument `now`"},
      {{"--", "client", "-h"}, "unexpected free argument `-h`"},
      {{"test", "--", "readbutton", "-h"}, "invalid argument to option `free`: invalid digit found in string"},
      {{"test", "setled"}, "missing required free argument"},
      {{"-h", "test", "setled-readbutton", "mute"}, "missing required free argument"},
      {{"test", "readbutton", "10", "20"}, "unexpected free argument `20`"},
      {{"test", "readbutton", "x"}, "invalid argument to option `free`: invalid digit found in string"},
  };
  for (const auto& [words, message] : cases) {
    const Exit exit = parse_args("p", words).error();
    EXPECT_EQ(exit.status, 2);
    EXPECT_EQ(exit.text, "p: " + message + "\n");
  }
}

TEST(Options, HelpIsThatOfTheDeepestLevel) {
  const Exit exit = parse_args("p", Words{"test", "setled", "-h"}).error();
  EXPECT_EQ(exit.status, 0);
  EXPECT_EQ(exit.text,
            "Usage: p test setled [OPTIONS]\n\nPositional arguments:\n"
            "  free        list of leds (one or more): vol_up, vol_down, mute, ch1, ch2, ch3\n\n"
            "Optional arguments:\n  -h, --help  print help message\n");
  EXPECT_THAT(parse_args("p", Words{"-h", "test"}).error().text,
              testing::HasSubstr("\n\nAvailable commands:\n  setled               set given leds ON"));
}

}  // namespace
}  // namespace dovedez::main
