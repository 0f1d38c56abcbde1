#include "base/text.h"

#include <cstring>

#include "plainkit.h"

bool pk_reverse_str_lookup(const char* const* texts, size_t count, const char* text, size_t* index) {
  for (size_t at = 0; text && at < count; ++at) {
    if (!texts[at] || std::strcmp(texts[at], text)) continue;
    *index = at;
    return true;
  }
  return false;
}

bool pk_str_to_int(const char* text, int* number) {
  const auto read = base::whole_number<int>(text ? text : "");
  if (read) *number = *read;
  return read.has_value();
}
