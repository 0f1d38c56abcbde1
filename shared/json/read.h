// Reading by table: what the templates of json.h call. False: the error says why, and the object is to be dropped.
#pragma once

#include <string_view>

#include "json/error.h"
#include "json/type.h"
#include "json/value.h"

namespace json {

bool read_text(std::string_view text, const Type& type, void* object, Error& error);
bool read_value(const Value& value, const Type& type, void* object, Error& error);

}  // namespace json
