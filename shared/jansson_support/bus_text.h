// JSON as a text argument on the bus. JSON may hold Unicode's noncharacters (U+FDD0 to U+FDEF, and the last two of each
// plane), but sd-bus refuses to send them: one in a stored name would make every answer with that name fail.
#pragma once

#include "jansson_support/jansson_support.h"

namespace jansson_support {

// Like `dump`. A text that may hold such a character has everything beyond ASCII escaped.
inline std::string dump_for_bus(const json_t* value, std::size_t flags = 0) {
  std::string text = dump(value, flags);
  for (const char* bytes : {"\xEF\xB7", "\xBF\xBE", "\xBF\xBF"})
    if (text.contains(bytes)) return dump(value, flags | JSON_ENSURE_ASCII);
  return text;
}

}  // namespace jansson_support
