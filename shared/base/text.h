// Small text functions that several subjects need. Free of state.
#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// For log lines and error reports: in double quotes, with quotes, backslashes and control characters escaped.
std::string quoted(std::string_view text);

// The first UTF-8 character; all that is left where it is cut.
std::string_view first_character(std::string_view text);

// Without white space at both ends.
std::string_view trimmed(std::string_view text);

// What stands between the separators, empty pieces too: always one piece more than separators.
std::vector<std::string_view> split(std::string_view text, char separator);

// Takes what stands before the next separator off the text, and the separator with it.
constexpr std::string_view take_until(char separator, std::string_view& text) {
  const std::string_view taken = text.substr(0, text.find(separator));
  text.remove_prefix(taken.size() + (taken.size() < text.size()));
  return taken;
}

// Nothing unless the whole text is a decimal number that T can hold; no "+", no blanks.
template <std::integral T>
std::optional<T> whole_number(std::string_view text) {
  T number{};
  const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || stop != text.data() + text.size()) return std::nullopt;
  return number;
}

// ASCII only, whatever the locale says.
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool is_letter_or_digit(char c) { return is_letter(c) || is_digit(c); }
constexpr char lower_case(char c) { return c >= 'A' && c <= 'Z' ? char(c - 'A' + 'a') : c; }
std::string lower_case(std::string_view text);
bool equals_ignoring_case(std::string_view a, std::string_view b);

}  // namespace base
