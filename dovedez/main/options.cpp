#include "dovedez/main/options.h"

#include "audio_common/logging.h"
#include "audio_common/options.h"

namespace dovedez::main {

namespace {

using audio_common::FreeWords;
using audio_common::HelpEntry;
using audio_common::Option;
using Words = std::vector<std::string_view>;
using Outcome = std::expected<void, std::string>;

// These three are in the order of their enumerations.
constexpr HelpEntry commands[] = {
    {"client", "connect to zeva device"},
    {"loopback", "run both client and emulator on a loopback channel"},
    {"test", "test commands for testing zeva device"},
    {"system-bootloader", "instruct zeva device to enter system bootloader mode"},
    {"detect", "autodetect if a zeva device is connected"},
    {"enable-prod-test", "enable prod test mode and wait for serial"},
    {"wait-for-tty", "enable prod test mode and wait for serial"},
};
constexpr std::string_view identifiers[] = {
    "dovedez-client", "dovedez-loopback",        "dovedez-test",         "dovedez-systemd-bootloader",
    "dovedez-detect", "dovedez-enable-prodtest", "dovedez-wait-for-tty",
};
constexpr HelpEntry test_commands[] = {
    {"setled", "set given leds ON, all other led(s) will be turned OFF"},
    {"readbutton", "wait until next button press and printout which button it is, or trigger error on timeout"},
    {"setled-readbutton",
     "set given led ON, wait until next button press and printout which button it is, or trigger error on timeout"},
    {"deviceinfo", "information about R2604, including serial number and firmware version"},
    {"communication", "send and receive some random data and make sure there're no errors"},
    {"upload-app-firmware", "unconditionally erase and upload new app"},
};

constexpr std::string_view timeout_help = "timeout limit in milliseconds (ms) for a readbutton operation";
constexpr HelpEntry of_setled[] = {{"free", "list of leds (one or more): vol_up, vol_down, mute, ch1, ch2, ch3"}};
constexpr HelpEntry of_readbutton[] = {{"free", timeout_help}};
constexpr HelpEntry of_setled_readbutton[] = {
    {"led", "one of the following leds: one of vol_up, vol_down, mute, ch1, ch2, ch3"}, {"timeout", timeout_help}};

struct Level {
  std::vector<Option> options;  // beside the help flag
  std::span<const HelpEntry> commands, positional;
};

Level global_level(Options& into) {
  return {{{'d', "debug", &into.debug, "print debug messages"},
           {0, "session-bus", &into.session_bus, "use the session dbus"},
           {0, "disable-dbus", &into.disable_dbus, "don't connect to dbus"}},
          commands};
}

Level level_of(Command command, Options& into) {
  const Option baud_rate{'b', "baud-rate", &into.baud_rate, "baudrate (default: 9600)"};
  const Option firmware{0, "firmware", &into.firmware, "use specified firmware"};
  const Option bypass_loader{0, "bypass-loader", &into.bypass_loader,
                             "go straight to app mode, useful when running emulator"};
  const Option auto_led_toggler{0, "auto-led-toggler", &into.auto_led_toggler,
                                "toggle corresponding led on button presses"};
  switch (command) {
    case Command::client:
      return {{
          baud_rate,
          {0, "poll-rate", &into.poll_rate, "how fast to poll in milliseconds"},
          bypass_loader,
          {0, "force-erase", &into.force_erase, "force erase app firmware"},
          {0, "skip-verification", &into.skip_verification, "don't verify firmware before jumping to it"},
          {0, "statistics", &into.statistics, "continously report statitics"},
          firmware,
          {0, "exit-after-jump", &into.exit_after_jump, "exit after jumping to app"},
          {0, "echo-random-data", &into.echo_random_data, "include some random data which is echoed back"},
          auto_led_toggler,
          {0, "pwm-pulse", &into.pwm_pulse, "change pwm duty cycle"},
      }};
    case Command::loopback:
      return {{auto_led_toggler, {'a', "automaton", &into.automaton, "have the emulator to generate random events"}}};
    case Command::test:
      return {{baud_rate, firmware, bypass_loader}, test_commands};
    case Command::system_bootloader:
      return {{baud_rate}};
    default:
      return {};
  }
}

Level level_of(TestCommand command) {
  if (command == TestCommand::setled) return {.positional = of_setled};
  if (command == TestCommand::readbutton) return {.positional = of_readbutton};
  if (command == TestCommand::setled_readbutton) return {.positional = of_setled_readbutton};
  return {};
}

// Walks down through the levels that are named, and knows the help of the deepest.
class Parser {
 public:
  Parser(std::string_view program, std::span<const std::string_view> words)
      : usage_(program), words_(words.begin(), words.end()) {}

  Outcome parse(Options& options) {
    Outcome outcome = read(global_level(options), options.command);
    if (!outcome || !options.command) return outcome;
    outcome = read(level_of(*options.command, options), options.test_command);
    if (!outcome || !options.test_command) return outcome;
    outcome = read(level_of(*options.test_command));
    return outcome ? take_positional(options) : outcome;
  }

  bool help_wanted() const { return help_wanted_; }

  std::string help() const {
    std::string text = fmt::format("Usage: {} [OPTIONS]\n\n{}\n", usage_,
                                   audio_common::options_help(level_.options, level_.positional));
    if (!level_.commands.empty())
      text += fmt::format("\nAvailable commands:\n{}\n", audio_common::commands_help(level_.commands));
    return text;
  }

 private:
  // Leaves the free words.
  Outcome read(Level level) {
    level_ = std::move(level);
    help_here_ = false;
    level_.options.insert(level_.options.begin(), {'h', "help", &help_here_, "print help message"});
    const FreeWords free_words = !level_.commands.empty()     ? FreeWords::end_reading
                                 : !level_.positional.empty() ? FreeWords::collected
                                                              : FreeWords::refused;
    auto free = audio_common::read_options(words_, level_.options, free_words);
    if (!free) return std::unexpected(free.error());
    words_ = std::move(*free);
    help_wanted_ |= help_here_;
    return {};
  }

  template <class Named>
  Outcome read(Level level, std::optional<Named>& command) {
    const Outcome outcome = read(std::move(level));
    if (!outcome || words_.empty()) return outcome;
    const auto found = std::ranges::find(level_.commands, words_.front(), &HelpEntry::name);
    if (found == level_.commands.end())
      return std::unexpected(fmt::format("unrecognized command `{}`", words_.front()));
    command = Named(found - level_.commands.begin());
    usage_ += fmt::format(" {}", found->name);
    words_.erase(words_.begin());
    return {};
  }

  // LEDs come first; but for setled, the last argument is a time-out.
  Outcome take_positional(Options& options) const {
    const std::size_t wanted = level_.positional.size();
    for (std::size_t place = 0; place < words_.size(); ++place) {
      if (options.test_command == TestCommand::setled || place + 1 < wanted) {
        options.leds.emplace_back(words_[place]);
        continue;
      }
      if (place >= wanted) return std::unexpected(fmt::format("unexpected free argument `{}`", words_[place]));
      const auto timeout = audio_common::parse_number(words_[place], UINT64_MAX);
      if (!timeout)
        return std::unexpected(
            fmt::format("invalid argument to option `{}`: {}", level_.positional[place].name, timeout.error()));
      options.timeout = *timeout;
    }
    if (words_.size() < wanted && !help_here_) return std::unexpected("missing required free argument");
    return {};
  }

  std::string usage_;
  Words words_;
  Level level_;
  bool help_here_ = false, help_wanted_ = false;
};

}  // namespace

std::expected<Options, Exit> parse_args(std::string_view program, std::span<const std::string_view> words) {
  Options options;
  Parser parser(program, words);
  if (const Outcome parsed = parser.parse(options); !parsed)
    return std::unexpected(Exit{2, fmt::format("{}: {}\n", program, parsed.error())});
  if (parser.help_wanted()) return std::unexpected(Exit{0, parser.help()});
  return options;
}

Options parse_args_or_exit(int argc, char** argv) {
  auto options = parse_args(argc > 0 ? argv[0] : "", Words(argv + std::min(argc, 1), argv + argc));
  if (options) return std::move(*options);
  fmt::print(stderr, "{}", options.error().text);
  std::exit(options.error().status);
}

std::string_view syslog_identifier(std::optional<Command> command) {
  return command ? identifiers[std::size_t(*command)] : "dovedez";
}

void init_logging(const Options& options) {
  const bool quiet = options.command == Command::test && !options.debug;
  audio_common::init_record_logging(syslog_identifier(options.command),
                                    quiet ? audio_common::Level::warn : audio_common::Level::debug);
}

}  // namespace dovedez::main
