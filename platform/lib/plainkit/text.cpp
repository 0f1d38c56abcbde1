#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string>

#include "plainkit.h"

bool pk_reverse_str_lookup(const char* const* texts, size_t count, const char* text, size_t* index) {
  for (size_t at = 0; text && at < count; ++at) {
    if (!texts[at] || std::strcmp(texts[at], text)) continue;
    *index = at;
    return true;
  }
  return false;
}

char* pk_strdup_printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  char* text = nullptr;
  const int length = vasprintf(&text, format, arguments);
  va_end(arguments);
  return length < 0 ? nullptr : text;
}

char* pk_str_list_join(const pk_list* texts, const char* separator, const char* prefix, const char* suffix) try {
  std::string joined = prefix;
  void* text = nullptr;
  for (size_t index = 0; pk_list_get(texts, index, &text); ++index) {
    joined.append(index ? separator : "").append(static_cast<const char*>(text));
  }
  return strdup(joined.append(suffix).c_str());
} catch (const std::bad_alloc&) {
  return nullptr;
}

bool pk_str_to_int(const char* text, int* number) {
  if (!text) return false;
  const char* end = text + std::strlen(text);
  int read = 0;
  const auto [stop, error] = std::from_chars(text, end, read);
  if (error != std::errc() || stop != end) return false;
  *number = read;
  return true;
}
