// The command line: a table of options is read into the program's own variables and printed as help.
// Nothing is kept; main calls it before anything else runs.
//
//   bool help = false; std::optional<std::string> tcp;
//   const Option options[] = {{'h', "help", &help, "print help message"},
//                             {'T', "tcp", &tcp, "listen on tcp instead of default unix domain socket"}};
//   read_options_or_exit(argc, argv, options);
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace audio_common {

struct Option {
  // A bool is a flag; everything else takes a value. Of an option given twice the last value stands.
  using Target = std::variant<bool*, std::optional<std::string>*, std::uint32_t*, std::optional<std::uint32_t>*,
                              std::optional<std::uint64_t>*>;
  char letter;            // 0: there is no short form
  std::string_view name;  // without the dashes; in upper case it names the value in the help
  Target target;
  std::string_view help = {};
};

// What becomes of words that are no options: an error, a list in the result, or the end of reading, so
// that the result is a sub-command and all words behind it. A "--" before the sub-command then stands behind it: it
// counts for those words too.
enum class FreeWords : std::uint8_t { refused, collected, end_reading };

// The words behind the program's name. Stops at the first error, which is a sentence for the user.
std::expected<std::vector<std::string_view>, std::string> read_options(std::span<const std::string_view> words,
                                                                       std::span<const Option> options,
                                                                       FreeWords free_words = FreeWords::refused);

// A number as the options read it; the error is "invalid digit found in string" and the like.
std::expected<std::uint64_t, std::string_view> parse_number(std::string_view text, std::uint64_t max);

struct HelpEntry {
  std::string_view name, help;
};
// "Optional arguments:" and a line for each, behind the same for positional arguments; no newline at the end.
std::string options_help(std::span<const Option> options, std::span<const HelpEntry> positional = {});
// A line for each, without a heading.
std::string commands_help(std::span<const HelpEntry> commands);

// For programs without sub-commands: a free word is an error too. An error goes to standard error
// behind the program's name, and the process ends with status 2.
void read_options_or_exit(int argc, char** argv, std::span<const Option> options);
// "Usage: PROGRAM [OPTIONS]", the description and the options, on standard error.
void print_usage(std::string_view program, std::string_view description, std::span<const Option> options);
// What main returns: 0, or 1 after "Error: " and the text on standard error.
int exit_status(const std::expected<void, std::string>& outcome);

}  // namespace audio_common
