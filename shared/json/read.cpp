#include "json/read.h"

#include <climits>

#include "json/reader_choices.h"
#include "json/reader_records.h"
#include "json/reader_values.h"
#include "json/text_source.h"
#include "json/value_source.h"
#include "json/write.h"

namespace json {

bool read_text(std::string_view text, const Type& type, void* object, Error& error) {
  using TextReader = Reader<TextSource>;
  {
    TextSource quick(text, error);
    if (TextReader(quick, TextReader::Way::quick).read(type, object) && quick.finish()) return true;
  }
  // Which fault comes first is only looked for where there is one.
  TextSource exact(text, error);
  if (TextReader(exact, TextReader::Way::exact).read(type, object) && exact.finish()) return true;
  exact.locate();
  return false;
}

bool read_value(const Value& value, const Type& type, void* object, Error& error) {
  using ValueReader = Reader<ValueSource>;
  ValueSource quick(value, error);
  if (ValueReader(quick, ValueReader::Way::quick).read(type, object)) return true;
  ValueSource exact(value, error);
  return ValueReader(exact, ValueReader::Way::exact).read(type, object);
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
