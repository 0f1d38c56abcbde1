// Reads the simplified form of the sound system's configuration that the loudspeaker writes: keys and
// values between white space, dotted keys, braces, brackets, single quotes. A word ends at white space
// only, so "1}" is one word. Free of state.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "json/value.h"

namespace trackvault::player::lib_asound_conf_parser {

class Parser {
 public:
  explicit Parser(std::string_view text) : rest_(text) {}

  // Entries up to a "}", which stays, or to the end.
  std::expected<json::Object, std::string> parse_compound();
  std::expected<json::Value, std::string> parse_value();
  bool at_end() const { return rest_.empty(); }

 private:
  std::expected<void, std::string> parse_entry(json::Object& object);
  std::expected<json::Value, std::string> parse_array();
  std::expected<json::Value, std::string> parse_quoted();
  std::expected<void, std::string> expect_char(char expected);
  std::string_view parse_word(bool stop_at_dot);
  void skip_whitespace();

  std::string_view rest_;
};

// The whole text, as one object.
std::expected<json::Object, std::string> parse(std::string_view text);

}  // namespace trackvault::player::lib_asound_conf_parser
