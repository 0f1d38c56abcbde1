// JSON pointers (RFC 6901) into a value tree: "/schedules/a~1b" names the member "a/b" of "schedules". Plain functions.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "json/value.h"

namespace cuecaster::engine {

// Null pointer when the pointer names nothing.
json::Value* find_at(json::Value& root, std::string_view pointer);

// Goes down the pointer and inserts an empty object where an object lacks the member. Stops at what is no object.
void create_missing_objects(json::Value& root, std::string_view pointer);

// The pointer to the value around what this one names, and the name in it; empty for the root and what is no pointer.
struct Place {
  std::string_view parent;
  std::string name;
};
std::optional<Place> split(std::string_view pointer);

}  // namespace cuecaster::engine
