// TextSource: words, numbers and strings.
#include <charconv>
#include <string>

#include "json/blocks.h"
#include "json/text_source.h"

namespace json {

namespace {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }

}  // namespace

bool TextSource::word(std::string_view expected) {
  for (const char c : expected) {
    if (at_ == end_) return end_of_input("EOF while parsing a value");
    if (*at_ != c) return syntax("expected ident", at_);
    ++at_;
  }
  return true;
}

bool TextSource::number(Number& n) {
  const char* const from = at_;
  const bool negative = *at_ == '-';
  if (negative) ++at_;
  const char* const digits = at_;
  std::uint64_t whole = 0;
  while (at_ != end_ && is_digit(*at_)) whole = whole * 10 + static_cast<std::uint64_t>(*at_++ - '0');
  if (at_ == digits) return at_ == end_ ? end_of_input("EOF while parsing a value") : syntax("invalid number", at_);
  if (*digits == '0' && at_ - digits > 1) return syntax("invalid number", digits + 1);

  bool integer = true;
  const auto more_digits = [&] {
    const char* const first = at_;
    while (at_ != end_ && is_digit(*at_)) ++at_;
    if (at_ != first) return true;
    return at_ == end_ ? end_of_input("EOF while parsing a value") : syntax("invalid number", at_);
  };
  if (at_ != end_ && *at_ == '.') {
    integer = false;
    ++at_;
    if (!more_digits()) return false;
  }
  if (at_ != end_ && (*at_ == 'e' || *at_ == 'E')) {
    integer = false;
    ++at_;
    if (at_ != end_ && (*at_ == '+' || *at_ == '-')) ++at_;
    if (!more_digits()) return false;
  }

  // 19 digits always fit; 20 may.
  const auto length = at_ - digits;
  if (integer && (length < 20 || (length == 20 && std::from_chars(digits, at_, whole).ec == std::errc()))) {
    if (!negative || whole == 0) {
      n.kind = Number::Kind::u64;
      n.u64 = whole;
      return true;
    }
    if (whole <= std::uint64_t{1} << 63) {
      n.kind = Number::Kind::i64;
      n.i64 = static_cast<std::int64_t>(-whole);
      return true;
    }
  }
  n.kind = Number::Kind::f64;
  return parse_double({from, at_}, n.f64) || syntax("number out of range", at_ - 1);
}

void TextSource::plain() {
  while (end_ - at_ >= static_cast<std::ptrdiff_t>(sizeof(Block))) {
    using Signed = signed char __attribute__((vector_size(sizeof(Block))));
    const Block b = load_block(at_);
    // As signed numbers, control characters and what isn't ASCII both lie below the blank.
    const std::size_t first = first_match(reinterpret_cast<Block>(reinterpret_cast<Signed>(b) < ' ') |
                                          reinterpret_cast<Block>(b == '"') | reinterpret_cast<Block>(b == '\\'));
    at_ += first;
    if (first < sizeof(Block)) return;
  }
  while (at_ != end_ && static_cast<signed char>(*at_) >= ' ' && *at_ != '"' && *at_ != '\\') ++at_;
}

bool TextSource::string(std::string_view& s) {
  const char* piece = ++at_;
  bool copied = false;
  while (true) {
    plain();
    if (at_ == end_) return end_of_input("EOF while parsing a string");
    const auto c = static_cast<unsigned char>(*at_);
    if (c == '"') break;
    if (c < 0x20) return syntax("control character (\\u0000-\\u001F) found while parsing a string", at_);
    if (c >= 0x80) {
      if (!utf8()) return false;
      continue;
    }
    if (!copied) unescaped_.clear();
    copied = true;
    unescaped_.append(piece, at_);
    ++at_;
    if (!escape(unescaped_)) return false;
    piece = at_;
  }
  if (copied) {
    unescaped_.append(piece, at_);
    s = unescaped_;
  } else {
    s = {piece, at_};
  }
  ++at_;
  return true;
}

// Passes over one character that isn't ASCII.
bool TextSource::utf8() {
  const auto lead = static_cast<unsigned char>(*at_);
  const int length = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
  if (lead < 0xC2 || lead > 0xF4) return syntax("invalid unicode code point", at_);
  ++at_;
  for (int i = 1; i < length; ++i, ++at_) {
    if (at_ == end_) return end_of_input("EOF while parsing a string");
    const auto c = static_cast<unsigned char>(*at_);
    // The second byte also tells overlong forms, surrogates and what lies beyond U+10FFFF.
    const unsigned char low = i > 1 ? 0x80 : lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
    const unsigned char high = i > 1 ? 0xBF : lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
    if (c < low || c > high) return syntax("invalid unicode code point", at_);
  }
  return true;
}

bool TextSource::hex4(std::uint32_t& unit) {
  unit = 0;
  for (int i = 0; i < 4; ++i, ++at_) {
    if (at_ == end_) return end_of_input("EOF while parsing a string");
    const char c = *at_;
    std::uint32_t digit = 0;
    if (is_digit(c))
      digit = c - '0';
    else if (c >= 'a' && c <= 'f')
      digit = c - 'a' + 10;
    else if (c >= 'A' && c <= 'F')
      digit = c - 'A' + 10;
    else
      return syntax("unexpected end of hex escape", at_);
    unit = unit << 4 | digit;
  }
  return true;
}

// Behind a backslash.
bool TextSource::escape(std::string& out) {
  if (at_ == end_) return end_of_input("EOF while parsing a string");
  constexpr std::string_view letters = "\"\\/bfnrt";
  constexpr std::string_view meant = "\"\\/\b\f\n\r\t";
  const char c = *at_;
  if (const auto i = letters.find(c); i != letters.npos) {
    out += meant[i];
    ++at_;
    return true;
  }
  if (c != 'u') return syntax("invalid escape", at_);
  ++at_;

  std::uint32_t point = 0;
  if (!hex4(point)) return false;
  if (point >= 0xDC00 && point <= 0xDFFF) return syntax("invalid unicode code point", at_ - 1);
  if (point >= 0xD800 && point <= 0xDBFF) {
    for (const char expected : {'\\', 'u'}) {
      if (at_ == end_) return end_of_input("EOF while parsing a string");
      if (*at_ != expected) return syntax("lone leading surrogate in hex escape", at_);
      ++at_;
    }
    std::uint32_t trailing = 0;
    if (!hex4(trailing)) return false;
    if (trailing < 0xDC00 || trailing > 0xDFFF) return syntax("lone leading surrogate in hex escape", at_ - 1);
    point = 0x10000 + ((point - 0xD800) << 10) + (trailing - 0xDC00);
  }

  if (point < 0x80) {
    out += static_cast<char>(point);
  } else if (point < 0x800) {
    out += static_cast<char>(0xC0 | point >> 6);
    out += static_cast<char>(0x80 | (point & 0x3F));
  } else if (point < 0x10000) {
    out += static_cast<char>(0xE0 | point >> 12);
    out += static_cast<char>(0x80 | (point >> 6 & 0x3F));
    out += static_cast<char>(0x80 | (point & 0x3F));
  } else {
    out += static_cast<char>(0xF0 | point >> 18);
    out += static_cast<char>(0x80 | (point >> 12 & 0x3F));
    out += static_cast<char>(0x80 | (point >> 6 & 0x3F));
    out += static_cast<char>(0x80 | (point & 0x3F));
  }
  return true;
}

}  // namespace json
