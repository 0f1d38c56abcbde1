// Writing by table: what the templates of json.h call.
#pragma once

#include <string>
#include <string_view>

#include "json/type.h"
#include "json/value.h"

namespace json {

struct Format {
  bool pretty = false;  // two spaces a level
  bool sorted = false;  // every object's members in the order of their keys, as a value tree has them
};

void append(std::string& out, const Type& type, const void* object, Format format);
Value to_value(const Type& type, const void* object);
std::string key_text(const Type& type, const void* key);  // of a map

}  // namespace json
