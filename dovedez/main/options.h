// The command line: global options, a subcommand with its own, and for "test" one more level.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace dovedez::main {

enum class Command : std::uint8_t { client, loopback, test, system_bootloader, detect, enable_prod_test, wait_for_tty };
enum class TestCommand : std::uint8_t {
  setled,
  readbutton,
  setled_readbutton,
  deviceinfo,
  communication,
  upload_app_firmware,
};

// Subcommands share their options' meanings, so each has one place here.
struct Options {
  bool debug = false, session_bus = false, disable_dbus = false;
  std::optional<Command> command;

  std::uint32_t baud_rate = 9600;
  std::optional<std::uint64_t> poll_rate;  // milliseconds
  std::optional<std::string> firmware;
  std::optional<std::uint32_t> pwm_pulse;
  bool bypass_loader = false, force_erase = false, skip_verification = false, statistics = false;
  bool exit_after_jump = false, echo_random_data = false, auto_led_toggler = false, automaton = false;

  std::optional<TestCommand> test_command;
  std::vector<std::string> leds;
  std::uint64_t timeout = 0;  // milliseconds
};

// The help, or what is wrong: for standard error.
struct Exit {
  int status;
  std::string text;
};
std::expected<Options, Exit> parse_args(std::string_view program, std::span<const std::string_view> words);
Options parse_args_or_exit(int argc, char** argv);

std::string_view syslog_identifier(std::optional<Command> command);
void init_logging(const Options& options);

}  // namespace dovedez::main
