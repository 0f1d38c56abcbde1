// What the record reader (reader.h) walks: a JSON text (text_source.h) or a value tree (value_source.h). Both have
// the same functions; text_source.h explains them.
#pragma once

#include <cstdint>

namespace json {

enum class Kind : std::uint8_t { null, boolean, number, string, array, object, none };

// A text, what was held back of one, and a value tree give different texts for a few of the faults.
enum class Style : std::uint8_t { text, held, tree };

// Whether another element or member follows.
enum class Next : std::uint8_t { failed, over, more };

}  // namespace json
