#include "analytics/common/relaxed_json.h"

#include <charconv>

namespace analytics {

std::string JsonToken::text() const {
  if (raw.size() < 2 || raw.front() != '"') return std::string(raw);
  // SPA's reader looks one character past a final backslash, so it gets a terminated copy.
  const std::string token(raw);
  std::string text(token.size() + 1, '\0');
  const int length = static_cast<int>(token.size());
  spa_json_parse_stringn(token.c_str(), length, text.data(), length + 1);
  text.resize(text.find('\0'));
  return text;
}

std::optional<float> JsonToken::number() const {
  constexpr std::size_t longest = 95;
  if (raw.size() > longest || raw.find_first_not_of("+-.0123456789eE") != raw.npos) return {};
  const std::string_view digits = raw.starts_with('+') && !raw.starts_with("+-") ? raw.substr(1) : raw;
  float value = 0;
  auto result = std::from_chars(digits.begin(), digits.end(), value);
  if (result.ec == std::errc::result_out_of_range) {  // becomes zero or infinity, as with strtof
    long double wide = 0;
    result = std::from_chars(digits.begin(), digits.end(), wide);
    value = static_cast<float>(wide);
  }
  if (result.ec != std::errc() || result.ptr != digits.end()) return {};
  return value;
}

JsonCursor::JsonCursor(std::string_view text) { spa_json_init(&json_, text.data(), text.size()); }

JsonCursor::JsonCursor(spa_json& outer) { spa_json_enter(&outer, &json_); }

std::optional<JsonToken> JsonCursor::next() {
  const char* start = nullptr;
  const int length = spa_json_next(&json_, &start);
  if (length <= 0) return {};
  return JsonToken{{start, static_cast<std::size_t>(length)}};
}

std::string json_escaped(std::string_view text) {
  std::string escaped;
  for (const char character : text) {
    if (character == '"' || character == '\\') escaped += '\\';
    escaped += character;
  }
  return escaped;
}

}  // namespace analytics
