#include "json/number.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

namespace json {

namespace {

template <class F>
char* print_float(char* to, F f) {
  if (!std::isfinite(f)) return std::copy_n("null", 4, to);

  // "-d.ddde-XX": the shortest digits, which are then laid out anew.
  char scientific[number_size];
  const char* const end =
      std::to_chars(scientific, scientific + sizeof scientific, f, std::chars_format::scientific).ptr;
  const char* at = scientific;
  if (*at == '-') *to++ = *at++;
  const char* const e = std::find(at, end, 'e');
  char digits[number_size];
  int count = 0;
  for (; at != e; ++at) {
    if (*at != '.') digits[count++] = *at;
  }
  int exponent = 0;
  std::from_chars(e[1] == '+' ? e + 2 : e + 1, end, exponent);

  if (f != 0 && (exponent < -5 || exponent >= 16)) {
    *to++ = digits[0];
    if (count > 1) {
      *to++ = '.';
      to = std::copy_n(digits + 1, count - 1, to);
    }
    *to++ = 'e';
    return std::to_chars(to, to + 5, exponent).ptr;
  }
  if (exponent < 0) {
    to = std::copy_n("0.", 2, to);
    to = std::fill_n(to, -exponent - 1, '0');
    return std::copy_n(digits, count, to);
  }
  const int whole = std::min(count, exponent + 1);
  to = std::copy_n(digits, whole, to);
  to = std::fill_n(to, exponent + 1 - whole, '0');
  *to++ = '.';
  if (whole == count) {
    *to++ = '0';
    return to;
  }
  return std::copy_n(digits + whole, count - whole, to);
}

// The power of ten of the first digit that isn't 0, give or take one; of zero the lowest.
long long magnitude(std::string_view text) {
  if (text.starts_with('-')) text.remove_prefix(1);
  const std::size_t e = std::min(text.find_first_of("eE"), text.size());
  const std::string_view digits = text.substr(0, e);
  const std::size_t point = std::min(digits.find('.'), digits.size());
  const std::size_t first = digits.find_first_not_of("0.");
  if (first == digits.npos) return INT64_MIN;
  long long exponent = 0;
  if (e < text.size()) {
    const char* from = text.data() + e + 1;
    if (*from == '+') ++from;
    const auto [_, fault] = std::from_chars(from, text.data() + text.size(), exponent);
    if (fault != std::errc()) return *from == '-' ? INT64_MIN : INT64_MAX;
  }
  const auto place = static_cast<long long>(point) - static_cast<long long>(first);
  if (exponent > INT64_MAX / 2 || exponent < INT64_MIN / 2) return exponent;
  return exponent + place;
}

}  // namespace

Number number_of(const Value& value) {
  if (const auto u = value.u64()) return {.kind = Number::Kind::u64, .u64 = *u};
  if (const auto i = value.i64()) return {.kind = Number::Kind::i64, .i64 = *i};
  return {.kind = Number::Kind::f64, .f64 = value.number().value_or(0)};
}

char* print(char* to, double d) { return print_float(to, d); }
char* print(char* to, float f) { return print_float(to, f); }

bool parse_double(std::string_view text, double& d) {
  const auto [_, fault] = std::from_chars(text.data(), text.data() + text.size(), d);
  if (fault == std::errc()) return std::isfinite(d);
  if (magnitude(text) > 0) return false;
  d = text.starts_with('-') ? -0.0 : 0.0;
  return true;
}

}  // namespace json
