#include "json/wording.h"

#include <cstdio>
#include <cstdlib>
#include <fmt/format.h>
#include <vector>

#include "json/output.h"

namespace json {

void used_unfinished() {
  std::fputs("the table of a JSON record is unfinished\n", stderr);
  std::abort();
}

namespace wording {

namespace {

std::string list(std::span<const std::string_view> names) {
  if (names.size() == 2) return fmt::format("`{}` or `{}`", names[0], names[1]);
  return fmt::format("{}`{}`", names.size() > 2 ? "one of " : "", fmt::join(names, "`, `"));
}

}  // namespace

std::string number(const Number& n) {
  if (n.kind == Number::Kind::u64) return fmt::format("integer `{}`", n.u64);
  if (n.kind == Number::Kind::i64) return fmt::format("integer `{}`", n.i64);
  char digits[number_size];
  return fmt::format("floating point `{}`", std::string_view(digits, print(digits, n.f64)));
}

std::string string(std::string_view s) {
  std::string text = "string ";
  Output(text).put_string(s);
  return text;
}

std::string record(const Type& type) { return fmt::format("{} {}", type.kind, type.name); }

std::string record_with_size(const Type& type) {
  const std::size_t count = type.fields.list.size();
  return fmt::format("{} {} with {} element{}", type.kind, type.name, count, count == 1 ? "" : "s");
}

std::string unit_variant(const Type& choice, std::size_t index) {
  return fmt::format("unit variant {}::{}", choice.name, choice.names[index]);
}

std::string_view content_kind(const Type& content) {
  const bool own = content.kind == "struct variant" || content.kind == "tuple variant";
  return own ? content.kind : "newtype variant";
}

std::string either(std::string_view a, std::string_view b) { return fmt::format("\"{}\" or \"{}\"", a, b); }

std::string invalid_type(std::string_view found, std::string_view expected) {
  return fmt::format("invalid type: {}, expected {}", found, expected);
}

std::string invalid_value(std::string_view found, std::string_view expected) {
  return fmt::format("invalid value: {}, expected {}", found, expected);
}

std::string invalid_length(std::size_t length, std::string_view expected) {
  return fmt::format("invalid length {}, expected {}", length, expected);
}

std::string missing_field(std::string_view key) { return fmt::format("missing field `{}`", key); }

std::string duplicate_field(std::string_view key) { return fmt::format("duplicate field `{}`", key); }

std::string unknown_field(std::string_view key, const Type& record) {
  std::vector<std::string_view> names;
  for (const Field& field : record.fields.list) names.push_back(field.key);
  if (names.empty()) return fmt::format("unknown field `{}`, there are no fields", key);
  return fmt::format("unknown field `{}`, expected {}", key, list(names));
}

std::string unknown_variant(std::string_view name, std::span<const std::string_view> names) {
  return fmt::format("unknown variant `{}`, expected {}", name, list(names));
}

}  // namespace wording
}  // namespace json
