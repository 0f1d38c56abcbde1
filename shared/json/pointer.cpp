#include "json/pointer.h"

#include <algorithm>
#include <charconv>
#include <span>
#include <utility>

#include "json/write.h"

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

using Names = std::span<const std::string>;

const Value* find(const Value& root, Names names) {
  const Value* at = &root;
  for (const std::string& name : names) {
    at = at->array() ? element(*at->array(), name) : at->find(name);
    if (!at) return nullptr;
  }
  return at;
}

struct Part {
  const Type* type;
  const void* object;  // null pointer: there is none
};

Part member(const Type& record, const void* o, std::string_view name) {
  for (const Field& field : record.fields.list) {
    if (field.key != name || field.unwritten) continue;
    const void* const at = static_cast<const char*>(o) + field.offset;
    return {field.type, field.omitted && !field.type->holder.get(at) ? nullptr : at};
  }
  return {};
}

Part mapped(const Type& map, const void* o, std::string_view name) {
  struct Search {
    const Type& key;
    std::string_view name;
    const void* found = nullptr;
  } search{*map.key, name};
  map.map.each(o, &search, [](void* context, const void* key, const void* value) {
    auto& s = *static_cast<Search*>(context);
    if (!s.found && key_text(s.key, key) == s.name) s.found = value;
  });
  return {map.inner, search.found};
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
  return segments ? find(root, *segments) : nullptr;
}

Value* find(Value& root, std::string_view pointer) { return const_cast<Value*>(find(std::as_const(root), pointer)); }

std::optional<std::string> compact_at(const Type& type, const void* object, std::string_view pointer) {
  const auto segments = pointer_segments(pointer);
  if (!segments) return std::nullopt;
  Names names = *segments;
  Part at{&type, object};
  std::string text;
  while (!names.empty() && at.object) {
    switch (at.type->shape) {
      case Type::Shape::optional:
      case Type::Shape::pointer:
        at = {at.type->inner, at.type->holder.get(at.object)};
        continue;
      case Type::Shape::map:
        at = mapped(*at.type, at.object, names.front());
        break;
      case Type::Shape::record:
        if (!at.type->has_parts()) {
          at = member(*at.type, at.object, names.front());
          break;
        }
        [[fallthrough]];
      default: {  // few enough to be looked at as a tree
        const Value value = to_value(*at.type, at.object);
        const Value* const found = find(value, names);
        if (!found) return std::nullopt;
        append(text, type_of<Value>(), found, {});
        return text;
      }
    }
    names = names.subspan(1);
  }
  if (!at.object) return std::nullopt;
  append(text, *at.type, at.object, {.sorted = true});
  return text;
}

}  // namespace json
