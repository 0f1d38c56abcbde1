#include "audio_common/options.h"
#include "support.h"

namespace audio_common {
namespace {

struct CommandLine {
  bool help = false, test = false, report = false;
  std::optional<std::string> tcp, settings;
  std::uint32_t baud_rate = 9600;
  std::optional<std::uint64_t> poll_rate;

  std::vector<Option> options() {
    return {{'h', "help", &help, "print help message"},
            {'t', "test", &test, "set defaults for testing on host computer"},
            {'T', "tcp", &tcp, "listen on tcp instead of default unix domain socket"},
            {'s', "settings-file", &settings, "the path to the settings file to use for MQTT connection"},
            {'b', "baud-rate", &baud_rate, "baudrate (default: 9600)"},
            {0, "poll-rate", &poll_rate},
            {'S', "serverreport", &report}};
  }
};

TEST(Options, ReadAllWaysOfWriting) {
  CommandLine line;
  const std::string_view words[] = {"-th",         "-T1:2", "--tcp", "--", "-s", "-x", "--baud-rate=+19200",
                                    "--poll-rate", "7",     "--"};
  ASSERT_TRUE(read_options(words, line.options()));
  EXPECT_TRUE(line.help && line.test && !line.report);
  EXPECT_EQ(line.tcp, "--");
  EXPECT_EQ(line.settings, "-x");
  EXPECT_EQ(line.baud_rate, 19200u);
  EXPECT_EQ(line.poll_rate, 7u);
}

TEST(Options, SayWhatIsWrong) {
  using Words = std::vector<std::string_view>;
  const std::pair<Words, std::string> cases[] = {
      {{"-T"}, "missing argument to option `-T`"},
      {{"-t", "--tcp"}, "missing argument to option `--tcp`"},
      {{"--help=yes"}, "option `--help` does not accept an argument"},
      {{"now", "-x"}, "unexpected free argument `now`"},
      {{"--", "-t"}, "unexpected free argument `-t`"},
      {{"-"}, "unexpected free argument `-`"},
      {{""}, "unexpected free argument ``"},
      {{"-tx"}, "unrecognized option `-x`"},
      {{"-ü"}, "unrecognized option `-ü`"},
      {{"--he"}, "unrecognized option `--he`"},
      {{"--port=5"}, "unrecognized option `--port`"},
      {{"-bx"}, "invalid argument to option `-b`: invalid digit found in string"},
      {{"-b", "4294967296"}, "invalid argument to option `-b`: number too large to fit in target type"},
      {{"--poll-rate=99999999999999999999"},
       "invalid argument to option `--poll-rate`: number too large to fit in target type"},
      {{"--poll-rate="}, "invalid argument to option `--poll-rate`: cannot parse integer from empty string"},
  };
  for (const auto& [words, message] : cases) {
    CommandLine line;
    const auto read = read_options(words, line.options());
    ASSERT_FALSE(read) << message;
    EXPECT_EQ(read.error(), message);
  }
}

TEST(Options, LeaveTheWordsOfASubCommand) {
  CommandLine line;
  const std::string_view words[] = {"-t", "client", "-h", "--any"};
  EXPECT_EQ(read_options(words, line.options(), FreeWords::end_reading), std::vector(words + 1, words + 4));
  EXPECT_FALSE(line.help);
  const std::string_view ended[] = {"--", "client", "-h"};
  EXPECT_EQ(read_options(ended, line.options(), FreeWords::end_reading),
            (std::vector<std::string_view>{"client", "--", "-h"}));
  const std::string_view mixed[] = {"a", "-h", "b"};
  EXPECT_EQ(read_options(mixed, line.options(), FreeWords::collected), (std::vector<std::string_view>{"a", "b"}));
}

TEST(Options, PrintTheirHelpInColumns) {
  CommandLine line;
  const Outcome outcome = in_child([&] { print_usage("./x", "Plays.", line.options()); });
  EXPECT_EQ(outcome.err,
            "Usage: ./x [OPTIONS]\n"
            "\n"
            "Plays.\n"
            "\n"
            "Optional arguments:\n"
            "  -h, --help                 print help message\n"
            "  -t, --test                 set defaults for testing on host computer\n"
            "  -T, --tcp TCP              listen on tcp instead of default unix domain socket\n"
            "  -s, --settings-file SETTINGS-FILE\n"
            "                             the path to the settings file to use for MQTT connection\n"
            "  -b, --baud-rate BAUD-RATE  baudrate (default: 9600)\n"
            "  --poll-rate POLL-RATE\n"
            "  -S, --serverreport\n");
  const HelpEntry positional[] = {{"free", "list of leds"}};
  const std::vector<Option> options = line.options();
  EXPECT_EQ(
      options_help(std::span(options).first(1), positional),
      "Positional arguments:\n  free        list of leds\n\nOptional arguments:\n  -h, --help  print help message");
}

TEST(Options, AWrongCommandLineEndsTheProcess) {
  const Outcome outcome = in_child([] {
    // The rest of leaving would wait for threads that a forked process doesn't have.
    ::on_exit([](int status, void*) { std::fflush(nullptr), ::_exit(status); }, nullptr);
    CommandLine line;
    char program[] = "./x", word[] = "now";
    char* words[] = {program, word, nullptr};
    read_options_or_exit(2, words, line.options());
  });
  EXPECT_EQ(outcome.err, "./x: unexpected free argument `now`\n");
  EXPECT_TRUE(WIFEXITED(outcome.status) && WEXITSTATUS(outcome.status) == 2);
}

}  // namespace
}  // namespace audio_common
