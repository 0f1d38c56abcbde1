#include "json/pointer.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace json {

namespace {

// Only a digit after "~" that means something is read; the rest stands as it is, and then names nothing.
std::string decoded(std::string_view segment) {
  std::string name;
  for (std::size_t i = 0; i < segment.size(); ++i) {
    const bool escape = segment[i] == '~' && i + 1 < segment.size() && (segment[i + 1] == '0' || segment[i + 1] == '1');
    name += !escape ? segment[i] : segment[++i] == '0' ? '~' : '/';
  }
  return name;
}

const Value* element(const Array& array, std::string_view name) {
  std::size_t index = 0;
  const auto [end, fault] = std::from_chars(name.data(), name.data() + name.size(), index);
  const bool well_formed = fault == std::errc() && end == name.data() + name.size() && (name == "0" || name[0] != '0');
  return well_formed && index < array.size() ? &array[index] : nullptr;
}

}  // namespace

std::optional<std::vector<std::string>> pointer_segments(std::string_view pointer) {
  std::vector<std::string> segments;
  if (pointer.empty()) return segments;
  if (pointer[0] != '/') return std::nullopt;
  while (!pointer.empty()) {
    pointer.remove_prefix(1);
    const std::size_t end = std::min(pointer.find('/'), pointer.size());
    segments.push_back(decoded(pointer.substr(0, end)));
    pointer.remove_prefix(end);
  }
  return segments;
}

const Value* find(const Value& root, std::string_view pointer) {
  const auto segments = pointer_segments(pointer);
  if (!segments) return nullptr;
  const Value* at = &root;
  for (const std::string& name : *segments) {
    at = at->array() ? element(*at->array(), name) : at->find(name);
    if (!at) return nullptr;
  }
  return at;
}

Value* find(Value& root, std::string_view pointer) { return const_cast<Value*>(find(std::as_const(root), pointer)); }

}  // namespace json
