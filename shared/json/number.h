// Numbers as JSON has them: read into the widest type that holds them, written in the shortest form that reads back.
#pragma once

#include <cstdint>
#include <string_view>

#include "json/value.h"

namespace json {

struct Number {
  enum class Kind : std::uint8_t { u64, i64, f64 };
  Kind kind = Kind::u64;  // i64 for negative integers only
  union {
    std::uint64_t u64 = 0;
    std::int64_t i64;
    double f64;
  };

  double as_double() const { return kind == Kind::u64 ? u64 : kind == Kind::i64 ? i64 : f64; }
  Value value() const { return kind == Kind::u64 ? Value(u64) : kind == Kind::i64 ? Value(i64) : Value(f64); }
};
Number number_of(const Value& value);  // which is one

inline constexpr std::size_t number_size = 32;  // characters that a printed number needs at most

// Both return the end of what they wrote. Not finite: null.
char* print(char* to, double d);
char* print(char* to, float f);

// Text that has the form of a JSON number, with fraction or exponent or too long for an integer.
// False when it is too large for a double; what is too small is 0.
bool parse_double(std::string_view text, double& d);

}  // namespace json
