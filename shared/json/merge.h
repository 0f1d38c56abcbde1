// JSON merge patches (RFC 7386).
#pragma once

#include "json/value.h"

namespace json {

// A patch that is no object replaces the target. Else the target becomes an object if it is none; the patch's members
// that are null remove theirs from it, the others are merged into them.
void merge(Value& target, const Value& patch);

}  // namespace json
