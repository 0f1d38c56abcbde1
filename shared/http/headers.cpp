#include "http/headers.h"

#include <algorithm>

#include "base/text.h"

namespace http {

namespace {

bool is_token(std::string_view text) {
  const auto is_token_character = [](char c) {
    return c > ' ' && c < 127 && std::string_view("()<>@,;:\\\"/[]?={}").find(c) == std::string_view::npos;
  };
  return !text.empty() && std::ranges::all_of(text, is_token_character);
}

std::string_view trim(std::string_view text) {
  const auto begin = text.find_first_not_of(" \t");
  if (begin == std::string_view::npos) return {};
  return text.substr(begin, text.find_last_not_of(" \t") - begin + 1);
}

// Where the parameter that starts here ends: at the next ";" outside quotes.
std::size_t parameter_end(std::string_view text) {
  bool quoted = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (quoted && text[i] == '\\')
      ++i;
    else if (text[i] == '"')
      quoted = !quoted;
    else if (text[i] == ';' && !quoted)
      return i;
  }
  return text.size();
}

// Browsers send file names with bare backslashes: only a quote or a backslash can be escaped.
std::string unquote(std::string_view text) {
  if (text.size() < 2 || text.front() != '"' || text.back() != '"') return std::string(text);
  text = text.substr(1, text.size() - 2);
  std::string result;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '\\' && i + 1 < text.size() && (text[i + 1] == '"' || text[i + 1] == '\\')) ++i;
    result += text[i];
  }
  return result;
}

}  // namespace

bool is_field(std::string_view text) {
  return text.find_first_of(std::string_view("\r\n\0", 3)) == std::string_view::npos;
}

std::optional<std::string_view> Headers::find(std::string_view name) const {
  for (const auto& [key, value] : fields_)
    if (base::equals_ignoring_case(key, name)) return value;
  return std::nullopt;
}

void Headers::set(std::string name, std::string value) {
  std::erase_if(fields_, [&](const Field& field) { return base::equals_ignoring_case(field.first, name); });
  add(std::move(name), std::move(value));
}

bool Headers::add_line(std::string_view line) {
  const std::size_t colon = line.find(':');
  if (colon == std::string_view::npos) return false;
  add(std::string(line.substr(0, colon)), std::string(trim(line.substr(colon + 1))));
  return true;
}

std::optional<MediaType> MediaType::parse(std::string_view text) {
  const std::string_view essence = trim(base::take_until(';', text));
  const std::size_t slash = essence.find('/');
  if (slash == std::string_view::npos) return std::nullopt;
  const std::string_view type = essence.substr(0, slash), subtype = essence.substr(slash + 1);
  if (!is_token(type) || !is_token(subtype)) return std::nullopt;
  return MediaType{base::lower_case(type), base::lower_case(subtype)};
}

std::optional<std::string> header_parameter(std::string_view value, std::string_view name) {
  value.remove_prefix(parameter_end(value));
  while (!value.empty()) {
    value.remove_prefix(1);
    const std::size_t end = parameter_end(value);
    const std::string_view parameter = value.substr(0, end);
    value.remove_prefix(end);
    const std::size_t equals = parameter.find('=');
    if (equals == std::string_view::npos) continue;
    if (base::equals_ignoring_case(trim(parameter.substr(0, equals)), name))
      return unquote(trim(parameter.substr(equals + 1)));
  }
  return std::nullopt;
}

}  // namespace http
