#include "trackvault/player/lib_asound_conf_parser.h"

#include <charconv>
#include <cmath>

#include "base/text.h"

namespace trackvault::player::lib_asound_conf_parser {

namespace {

constexpr std::string_view white_space[] = {" ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085",
                                            "\u00A0", "\u1680", "\u2000", "\u2001", "\u2002", "\u2003", "\u2004",
                                            "\u2005", "\u2006", "\u2007", "\u2008", "\u2009", "\u200A", "\u2028",
                                            "\u2029", "\u202F", "\u205F", "\u3000"};

// The length of the white-space character that the text begins with, or 0.
std::size_t white_space_length(std::string_view text) {
  for (const std::string_view space : white_space) {
    if (text.starts_with(space)) return space.size();
  }
  return 0;
}

// Beyond ASCII every character counts as a letter.
bool begins_word(char c) {
  const auto byte = static_cast<unsigned char>(c);
  return std::isalnum(byte) || byte >= 0x80 || c == '-' || c == '+' || c == '.';
}

json::Value typed(std::string_view word) {
  const char* begin = word.data() + (word.starts_with('+') ? 1 : 0);
  const char* end = word.data() + word.size();
  const bool two_signs = begin != word.data() && word.substr(1).starts_with('-');
  if (two_signs) return std::string(word);

  std::int64_t integer = 0;
  const auto as_integer = std::from_chars(begin, end, integer);
  if (as_integer.ec == std::errc() && as_integer.ptr == end) return integer;

  float number = 0;
  const auto as_number = std::from_chars(begin, end, number);
  if (as_number.ptr != end || as_number.ec == std::errc::invalid_argument) return std::string(word);
  if (as_number.ec == std::errc::result_out_of_range || !std::isfinite(number)) return nullptr;
  return double{number};
}

std::unexpected<std::string> failure(const char* text) { return std::unexpected<std::string>(text); }

}  // namespace

std::expected<json::Object, std::string> Parser::parse_compound() {
  json::Object object;
  for (;;) {
    skip_whitespace();
    if (at_end() || rest_.front() == '}') return object;
    if (auto entry = parse_entry(object); !entry) return std::unexpected(entry.error());
  }
}

std::expected<void, std::string> Parser::parse_entry(json::Object& object) {
  json::Object* target = &object;
  std::string key(parse_word(true));
  while (rest_.starts_with('.')) {
    rest_.remove_prefix(1);
    json::Value* inner = target->find(key);
    if (!inner) inner = &((*target)[key] = json::Object());
    target = inner->object();
    if (!target) return failure("can't create keys in existing non-object");
    key = parse_word(true);
  }
  if (at_end()) return failure("key with no value");
  skip_whitespace();
  auto value = parse_value();
  if (!value) return std::unexpected(value.error());
  target->set(std::move(key), std::move(*value));
  return {};
}

std::expected<json::Value, std::string> Parser::parse_value() {
  if (at_end()) return failure("unexpected lookahead parsing value");
  const char next = rest_.front();
  if (next == '[') return parse_array();
  if (next == '\'') return parse_quoted();
  if (begins_word(next)) return typed(parse_word(false));
  if (next != '{') return failure("unexpected lookahead parsing value");

  rest_.remove_prefix(1);
  auto object = parse_compound();
  if (!object) return std::unexpected(object.error());
  if (auto closed = expect_char('}'); !closed) return std::unexpected(closed.error());
  return std::move(*object);
}

std::expected<json::Value, std::string> Parser::parse_array() {
  rest_.remove_prefix(1);
  json::Array array;
  for (;;) {
    skip_whitespace();
    if (at_end() || rest_.front() == ']') break;
    auto value = parse_value();
    if (!value) return value;
    array.push_back(std::move(*value));
  }
  if (auto closed = expect_char(']'); !closed) return std::unexpected(closed.error());
  return array;
}

std::expected<json::Value, std::string> Parser::parse_quoted() {
  rest_.remove_prefix(1);
  std::string text;
  while (!rest_.empty() && rest_.front() != '\'') {
    if (rest_.front() == '\\') rest_.remove_prefix(1);
    if (rest_.empty()) break;
    text += rest_.front();
    rest_.remove_prefix(1);
  }
  if (rest_.empty()) return failure("quoted string ends with EOF");
  rest_.remove_prefix(1);
  return text;
}

std::expected<void, std::string> Parser::expect_char(char expected) {
  if (at_end()) return failure("consume EOF");
  if (rest_.front() != expected) return failure("consume expected char did not match expectation");
  rest_.remove_prefix(1);
  return {};
}

std::string_view Parser::parse_word(bool stop_at_dot) {
  std::size_t length = 0;
  while (length < rest_.size() && white_space_length(rest_.substr(length)) == 0) {
    if (stop_at_dot && rest_[length] == '.') break;
    length += base::first_character(rest_.substr(length)).size();
  }
  const std::string_view word = rest_.substr(0, length);
  rest_.remove_prefix(length);
  return word;
}

void Parser::skip_whitespace() {
  while (const std::size_t length = white_space_length(rest_)) rest_.remove_prefix(length);
}

std::expected<json::Object, std::string> parse(std::string_view text) {
  Parser parser(text);
  auto object = parser.parse_compound();
  if (object && !parser.at_end()) return failure("parser did not consume all input.");
  return object;
}

}  // namespace trackvault::player::lib_asound_conf_parser
