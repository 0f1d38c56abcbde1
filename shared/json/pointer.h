// JSON pointers (RFC 6901): "/schedules/b1/name" names a value inside another.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "json/types.h"
#include "json/value.h"

namespace json {

// The names on the way down, "~1" and "~0" read as "/" and "~". Empty where the text is no pointer: one that isn't
// empty begins with "/".
std::optional<std::vector<std::string>> pointer_segments(std::string_view pointer);

// Null pointer where the pointer names nothing. The empty pointer names the root.
const Value* find(const Value& root, std::string_view pointer);
Value* find(Value& root, std::string_view pointer);

// What the pointer names in a record, as sorted compact text; what it passes by costs nothing. Empty where it names
// nothing.
std::optional<std::string> compact_at(const Type& type, const void* object, std::string_view pointer);
template <class T>
std::optional<std::string> compact_at(const T& record, std::string_view pointer) {
  return compact_at(type_of<T>(), &record, pointer);
}

}  // namespace json
