#include "audio_common/options.h"

#include <algorithm>
#include <cstdlib>
#include <fmt/format.h>
#include <limits>

#include "base/text.h"

namespace audio_common {

namespace {

using Fault = std::unexpected<std::string>;

std::string upper_case(std::string_view text) {
  std::string upper(text);
  for (char& c : upper)
    if (c >= 'a' && c <= 'z') c -= 'a' - 'A';
  return upper;
}

struct Store {
  std::string_view text;

  using Result = std::expected<void, std::string_view>;
  Result operator()(bool* flag) const {
    *flag = true;
    return {};
  }
  Result operator()(std::optional<std::string>* target) const {
    *target = text;
    return {};
  }
  Result operator()(std::uint32_t* target) const { return number<std::uint32_t>(*target); }
  Result operator()(std::optional<std::uint32_t>* target) const { return number<std::uint32_t>(*target); }
  Result operator()(std::optional<std::uint64_t>* target) const { return number<std::uint64_t>(*target); }

 private:
  template <class Number>
  Result number(auto& target) const {
    const auto value = parse_number(text, std::numeric_limits<Number>::max());
    if (!value) return std::unexpected(value.error());
    target = Number(*value);
    return {};
  }
};

class Reader {
 public:
  Reader(std::span<const std::string_view> words, std::span<const Option> options) : words_(words), options_(options) {}

  bool done() const { return words_.empty(); }
  std::string_view next() {
    const auto word = words_.front();
    words_ = words_.subspan(1);
    return word;
  }

  // Empty when all went well.
  std::string long_option(std::string_view word) {
    const auto equals = word.find('=');
    const std::string written = fmt::format("--{}", word.substr(0, equals));
    const auto option = std::ranges::find(options_, word.substr(0, equals), &Option::name);
    if (option == options_.end()) return fmt::format("unrecognized option `{}`", written);
    if (equals != word.npos && is_flag(*option)) return fmt::format("option `{}` does not accept an argument", written);
    if (equals != word.npos) return store(*option, written, word.substr(equals + 1));
    return is_flag(*option) ? store(*option, written, {}) : store_next(*option, written);
  }

  std::string short_options(std::string_view letters) {
    while (!letters.empty()) {
      const std::string_view letter = base::first_character(letters);
      letters.remove_prefix(letter.size());
      const std::string written = fmt::format("-{}", letter);
      const auto option = std::ranges::find_if(
          options_, [&](const Option& o) { return o.letter && letter == std::string_view(&o.letter, 1); });
      if (option == options_.end()) return fmt::format("unrecognized option `{}`", written);
      if (!is_flag(*option)) return letters.empty() ? store_next(*option, written) : store(*option, written, letters);
      store(*option, written, {});
    }
    return {};
  }

 private:
  static bool is_flag(const Option& option) { return std::holds_alternative<bool*>(option.target); }
  std::string store(const Option& option, std::string_view written, std::string_view value) {
    const auto stored = std::visit(Store{value}, option.target);
    return stored ? "" : fmt::format("invalid argument to option `{}`: {}", written, stored.error());
  }
  // The next word is the value, whatever it looks like.
  std::string store_next(const Option& option, std::string_view written) {
    if (done()) return fmt::format("missing argument to option `{}`", written);
    return store(option, written, next());
  }

  std::span<const std::string_view> words_;
  std::span<const Option> options_;
};

std::string option_text(const Option& option) {
  std::string out =
      option.letter ? fmt::format("-{}, --{}", option.letter, option.name) : fmt::format("--{}", option.name);
  if (!std::holds_alternative<bool*>(option.target)) out += " " + upper_case(option.name);
  return out;
}

struct Line {
  std::string name;
  std::string_view help;
};

// A longer name leaves no room beside it: its help stands on the next line.
constexpr std::size_t longest_in_column = 30;

std::size_t column_of(std::span<const Line> lines) {
  std::size_t widest = 0;
  for (const Line& line : lines)
    if (line.name.size() <= longest_in_column) widest = std::max(widest, line.name.size());
  return 2 + widest + 2;
}

std::string layout(std::span<const Line> lines, std::size_t column) {
  std::string out;
  for (const Line& line : lines) {
    if (!out.empty()) out += '\n';
    std::string text = "  " + line.name;
    if (!line.help.empty()) {
      if (text.size() + 2 > column) {
        out += text + '\n';
        text.clear();
      }
      text.resize(column, ' ');
      text += line.help;
    }
    out += text;
  }
  return out;
}

}  // namespace

std::expected<std::vector<std::string_view>, std::string> read_options(std::span<const std::string_view> words,
                                                                       std::span<const Option> options,
                                                                       FreeWords free_words) {
  Reader reader(words, options);
  std::vector<std::string_view> free;
  bool options_ended = false;
  while (!reader.done()) {
    const std::string_view word = reader.next();
    if (!options_ended && word == "--") {
      options_ended = true;
      continue;
    }
    if (!options_ended && word.size() > 1 && word[0] == '-') {
      std::string fault = word[1] == '-' ? reader.long_option(word.substr(2)) : reader.short_options(word.substr(1));
      if (!fault.empty()) return Fault(std::move(fault));
      continue;
    }
    if (free_words == FreeWords::refused) return Fault(fmt::format("unexpected free argument `{}`", word));
    free.push_back(word);
    if (free_words != FreeWords::end_reading) continue;
    if (options_ended) free.push_back("--");
    while (!reader.done()) free.push_back(reader.next());
  }
  return free;
}

std::expected<std::uint64_t, std::string_view> parse_number(std::string_view text, std::uint64_t max) {
  if (text.empty()) return std::unexpected("cannot parse integer from empty string");
  if (text.size() > 1 && text[0] == '+') text.remove_prefix(1);
  std::uint64_t value = 0;
  bool too_large = false;
  for (const char c : text) {
    if (c < '0' || c > '9') return std::unexpected("invalid digit found in string");
    const unsigned digit = c - '0';
    too_large |= value > (max - digit) / 10;
    value = value * 10 + digit;
  }
  if (too_large) return std::unexpected("number too large to fit in target type");
  return value;
}

std::string options_help(std::span<const Option> options, std::span<const HelpEntry> positional) {
  std::vector<Line> lines;
  for (const HelpEntry& entry : positional) lines.push_back({std::string(entry.name), entry.help});
  for (const Option& option : options) lines.push_back({option_text(option), option.help});
  const std::size_t column = column_of(lines);
  const auto of_positional = std::span(lines).first(positional.size());
  const std::string before =
      positional.empty() ? "" : fmt::format("Positional arguments:\n{}\n\n", layout(of_positional, column));
  return before + "Optional arguments:\n" + layout(std::span(lines).subspan(positional.size()), column);
}

std::string commands_help(std::span<const HelpEntry> commands) {
  std::vector<Line> lines;
  for (const HelpEntry& command : commands) lines.push_back({std::string(command.name), command.help});
  return layout(lines, column_of(lines));
}

void read_options_or_exit(int argc, char** argv, std::span<const Option> options) {
  const std::vector<std::string_view> words(argv + std::min(argc, 1), argv + argc);
  const auto read = read_options(words, options);
  if (read) return;
  fmt::print(stderr, "{}: {}\n", argc > 0 ? argv[0] : "", read.error());
  std::exit(2);
}

void print_usage(std::string_view program, std::string_view description, std::span<const Option> options) {
  fmt::print(stderr, "Usage: {} [OPTIONS]\n\n{}\n\n{}\n", program, description, options_help(options));
}

int exit_status(const std::expected<void, std::string>& outcome) {
  if (!outcome) fmt::print(stderr, "Error: {}\n", outcome.error());
  return outcome ? 0 : 1;
}

}  // namespace audio_common
