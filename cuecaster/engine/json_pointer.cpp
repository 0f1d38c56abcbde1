#include "cuecaster/engine/json_pointer.h"

#include "audio_common/options.h"

namespace cuecaster::engine {

namespace {

// "~1" is "/" and "~0" is "~".
std::string decoded(std::string_view token) {
  std::string name;
  for (std::size_t i = 0; i < token.size(); ++i) {
    const bool is_escape = token[i] == '~' && i + 1 < token.size() && (token[i + 1] == '0' || token[i + 1] == '1');
    name += is_escape ? "~/"[token[++i] - '0'] : token[i];
  }
  return name;
}

// Takes the first token off a pointer that isn't empty.
std::string take_token(std::string_view& pointer) {
  pointer.remove_prefix(1);
  const std::size_t end = std::min(pointer.find('/'), pointer.size());
  std::string name = decoded(pointer.substr(0, end));
  pointer.remove_prefix(end);
  return name;
}

json::Value* element(json::Array& array, std::string_view index) {
  const bool is_index = !index.empty() && (index == "0" || index[0] != '0') && index[0] != '+';
  const auto number = audio_common::parse_number(index, SIZE_MAX);
  return is_index && number && *number < array.size() ? &array[*number] : nullptr;
}

}  // namespace

json::Value* find_at(json::Value& root, std::string_view pointer) {
  if (!pointer.empty() && pointer[0] != '/') return nullptr;
  json::Value* value = &root;
  while (value && !pointer.empty()) {
    const std::string name = take_token(pointer);
    if (json::Object* object = value->object())
      value = object->find(name);
    else if (json::Array* array = value->array())
      value = element(*array, name);
    else
      value = nullptr;
  }
  return value;
}

void create_missing_objects(json::Value& root, std::string_view pointer) {
  if (!pointer.starts_with('/')) return;
  json::Value* value = &root;
  while (!pointer.empty() && value->object()) {
    const std::string name = take_token(pointer);
    json::Object& object = *value->object();
    if (!object.contains(name)) object.set(name, json::Object());
    value = object.find(name);
  }
}

std::optional<Place> split(std::string_view pointer) {
  const std::size_t slash = pointer.rfind('/');
  if (slash == std::string_view::npos) return std::nullopt;
  return Place{pointer.substr(0, slash), decoded(pointer.substr(slash + 1))};
}

}  // namespace cuecaster::engine
