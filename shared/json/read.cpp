#include "json/read.h"

#include <climits>

#include "json/reader.h"
#include "json/text_source.h"
#include "json/value_source.h"
#include "json/write.h"

namespace json {

bool read_text(std::string_view text, const Type& type, void* object, Error& error) {
  TextSource source(text, error);
  if (Reader(source).read(type, object) && source.finish()) return true;
  source.locate();
  return false;
}

bool read_value(const Value& value, const Type& type, void* object, Error& error) {
  ValueSource source(value, error);
  return Reader(source).read(type, object);
}

Value to_value(const Type& type, const void* object) {
  std::string text;
  append(text, type, object, {.sorted = true});
  Value value;
  Error error;
  TextSource(text, error, INT_MAX).value(value);
  return value;
}

std::string Error::message() const {
  if (line == 0) return text;
  return text + " at line " + std::to_string(line) + " column " + std::to_string(column);
}

}  // namespace json
