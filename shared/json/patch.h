// JSON merge patches (RFC 7386).
#pragma once

#include "json/value.h"

namespace json {

inline void merge_patch(Value& target, const Value& patch) {
  if (!patch.object()) {
    target = patch;
    return;
  }
  if (!target.object()) target = Object();
  for (const auto& [key, value] : *patch.object()) {
    if (value.is_null()) {
      target.object()->erase(key);
    } else {
      merge_patch((*target.object())[key], value);
    }
  }
}

}  // namespace json
