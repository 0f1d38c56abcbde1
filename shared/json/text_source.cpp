#include "json/text_source.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <iterator>

#include "json/blocks.h"

namespace json {

namespace {

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }

}  // namespace

char TextSource::long_space() {
  while (at_ != end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\t' || *at_ == '\r')) ++at_;
  return at_ == end_ ? '\0' : *at_;
}

Kind TextSource::peek() {
  switch (space()) {
    case 'n':
      return Kind::null;
    case 't':
    case 'f':
      return Kind::boolean;
    case '"':
      return Kind::string;
    case '[':
      return Kind::array;
    case '{':
      return Kind::object;
    case '-':
      return Kind::number;
    default:
      return at_ != end_ && is_digit(*at_) ? Kind::number : Kind::none;
  }
}

bool TextSource::word(std::string_view expected) {
  for (const char c : expected) {
    if (at_ == end_) return end_of_input("EOF while parsing a value");
    if (*at_ != c) return syntax("expected ident", at_);
    ++at_;
  }
  return true;
}

bool TextSource::null() { return word("null"); }

bool TextSource::boolean(bool& b) {
  b = *at_ == 't';
  return word(b ? "true" : "false");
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

bool TextSource::begins_with(const char* at, std::string_view padded) const {
  // Reads up to seven bytes behind it, on both sides.
  if (static_cast<std::size_t>(end_ - at) < padded.size() + sizeof(std::uint64_t)) return false;
  std::size_t i = 0;
  std::uint64_t here = 0;
  std::uint64_t there = 0;
  for (; i + sizeof here <= padded.size(); i += sizeof here) {
    std::memcpy(&here, at + i, sizeof here);
    std::memcpy(&there, padded.data() + i, sizeof there);
    if (here != there) return false;
  }
  std::memcpy(&here, at + i, sizeof here);
  std::memcpy(&there, padded.data() + i, sizeof there);
  return ((here ^ there) & ~(~std::uint64_t{0} << 8 * (padded.size() - i))) == 0;
}

bool TextSource::tag_is_first(std::string_view tag) const {
  const std::string_view rest(at_, end_);
  return rest.starts_with("{\"") && rest.substr(2).starts_with(tag) && rest.substr(2 + tag.size()).starts_with('"');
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
    else if (c == '"')
      return syntax("unexpected end of hex escape", at_);
    else
      return syntax("invalid escape", at_);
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
  if (point >= 0xDC00 && point <= 0xDFFF) return syntax("lone leading surrogate in hex escape", at_ - 1);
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

bool TextSource::enter(Inside& inside) {
  inside.first = true;
  if (depth_ == 0) return syntax("recursion limit exceeded", at_);
  --depth_;
  ++at_;
  return true;
}

Next TextSource::next_element(Inside& inside) {
  char c = space();
  if (at_ == end_) return end_of_input("EOF while parsing a list"), Next::failed;
  if (c == ']') {
    ++at_;
    ++depth_;
    return Next::over;
  }
  if (inside.first) {
    inside.first = false;
    return Next::more;
  }
  if (c != ',') return syntax("expected `,` or `]`", at_), Next::failed;
  ++at_;
  c = space();
  if (at_ == end_) return end_of_input("EOF while parsing a value"), Next::failed;
  if (c == ']') return syntax("trailing comma", at_), Next::failed;
  return Next::more;
}

Next TextSource::next_member(Inside& inside, std::string_view& key) {
  char c = space();
  if (at_ == end_) return end_of_input("EOF while parsing an object"), Next::failed;
  if (c == '}') {
    ++at_;
    ++depth_;
    return Next::over;
  }
  if (!inside.first) {
    if (c != ',') return syntax("expected `,` or `}`", at_), Next::failed;
    ++at_;
    c = space();
    if (at_ == end_) return end_of_input("EOF while parsing an object"), Next::failed;
    if (c == '}') return syntax("trailing comma", at_), Next::failed;
  }
  inside.first = false;
  if (c != '"') return syntax("key must be a string", at_), Next::failed;
  return string(key) ? Next::more : Next::failed;
}

bool TextSource::colon() {
  const char c = space();
  if (at_ == end_) return end_of_input("EOF while parsing an object");
  if (c != ':') return syntax("expected `:`", at_);
  ++at_;
  return true;
}

bool TextSource::end_of_elements(Inside& inside, std::size_t taken) {
  if (held_until_) {
    std::size_t count = taken;
    for (Next next; (next = next_element(inside)) != Next::over; ++count) {
      if (next == Next::failed || !skip()) return false;
    }
    if (count == taken) return true;
    return data_error(Error::Reason::other, "invalid length " + std::to_string(count) + ", expected " +
                                                std::to_string(taken) +
                                                (taken == 1 ? " element in sequence" : " elements in sequence"));
  }
  const Next next = next_element(inside);
  return next == Next::more ? syntax("trailing characters", at_) : next == Next::over;
}

bool TextSource::enter_single(Inside& inside, std::string_view& key) {
  if (!enter(inside)) return false;
  const Next next = next_member(inside, key);
  if (next != Next::over) return next == Next::more;
  return held_until_ ? not_single() : syntax("expected value", at_ - 1);
}

bool TextSource::leave_single(Inside&) {
  const char c = space();
  if (at_ == end_) return end_of_input("EOF while parsing an object");
  if (c != '}') return held_until_ ? not_single() : syntax("expected value", at_);
  ++at_;
  ++depth_;
  return true;
}

bool TextSource::not_single() {
  return data_error(Error::Reason::other, "invalid value: map, expected map with a single key");
}

bool TextSource::skip() {
  Inside inside;
  std::string_view text;
  bool b = false;
  Number n;
  switch (peek()) {
    case Kind::null:
      return null();
    case Kind::boolean:
      return boolean(b);
    case Kind::number:
      return number(n);
    case Kind::string:
      return string(text);
    case Kind::none:
      return no_value();
    case Kind::array: {
      if (!enter(inside)) return false;
      Next next = Next::over;
      while ((next = next_element(inside)) == Next::more) {
        if (!skip()) return false;
      }
      return next == Next::over;
    }
    case Kind::object:
      break;
  }
  if (!enter(inside)) return false;
  Next next = Next::over;
  while ((next = next_member(inside, text)) == Next::more) {
    if (!colon() || !skip()) return false;
  }
  return next == Next::over;
}

bool TextSource::value(Value& value) {
  std::string_view text;
  bool b = false;
  Number n;
  switch (peek()) {
    case Kind::null:
      value = nullptr;
      return null();
    case Kind::boolean:
      if (!boolean(b)) return false;
      value = b;
      return true;
    case Kind::number:
      if (!number(n)) return false;
      value = n.value();
      return true;
    case Kind::string:
      if (!string(text)) return false;
      value = text;
      return true;
    case Kind::none:
      return no_value();
    case Kind::array:
      return array(value);
    case Kind::object:
      return object(value);
  }
  return false;
}

// Elements and members gather on one stack, so that arrays and objects get just the memory that they need.
bool TextSource::array(Value& value) {
  const auto from = static_cast<std::ptrdiff_t>(elements_.size());
  Inside inside;
  if (!enter(inside)) return false;
  Next next = Next::over;
  while ((next = next_element(inside)) == Next::more) {
    Value element;
    if (!this->value(element)) return false;
    elements_.push_back(std::move(element));
  }
  const auto first = elements_.begin() + from;
  value = Array(std::move_iterator(first), std::move_iterator(elements_.end()));
  elements_.erase(first, elements_.end());
  return next == Next::over;
}

bool TextSource::object(Value& value) {
  const auto from = static_cast<std::ptrdiff_t>(members_.size());
  Inside inside;
  if (!enter(inside)) return false;
  std::string_view key;
  Next next = Next::over;
  while ((next = next_member(inside, key)) == Next::more) {
    Object::Member member(key, Value());
    if (!colon() || !this->value(member.second)) return false;
    members_.push_back(std::move(member));
  }
  const auto first = members_.begin() + from;
  value = Object::from_members({std::move_iterator(first), std::move_iterator(members_.end())});
  members_.erase(first, members_.end());
  return next == Next::over;
}

bool TextSource::raw(std::string& text) {
  const Mark begin = mark();
  if (!skip()) return false;
  text.assign(begin, at_);
  return true;
}

TextSource::Mark TextSource::mark() {
  space();
  return at_;
}

TextSource::Held::Held(TextSource& source, Mark mark)
    : source_(source), at_(source.at_), held_until_(source.held_until_), depth_(source.depth_) {
  if (!source.held_until_) source.held_until_ = source.at_;
  source.at_ = mark;
}

TextSource::Held::~Held() {
  source_.at_ = at_;
  source_.held_until_ = held_until_;
  source_.depth_ = depth_;
}

bool TextSource::finish() {
  space();
  return at_ == end_ || syntax("trailing characters", at_);
}

bool TextSource::no_value() {
  return at_ == end_ ? end_of_input("EOF while parsing a value") : syntax("expected value", at_);
}

bool TextSource::data_error(Error::Reason reason, std::string text) {
  error_.reason = reason;
  return fail(Error::Kind::data, std::move(text), (held_until_ ? held_until_ : at_) - 1);
}

bool TextSource::syntax(std::string_view text, const char* at) {
  return fail(Error::Kind::syntax, std::string(text), at);
}

bool TextSource::end_of_input(std::string_view text) {
  return fail(Error::Kind::end_of_input, std::string(text), end_);
}

bool TextSource::fail(Error::Kind kind, std::string text, const char* at) {
  error_.kind = kind;
  error_.text = std::move(text);
  fault_at_ = at;
  return false;
}

void TextSource::locate() {
  const std::string_view before(begin_, fault_at_);
  const auto line_start = before.rfind('\n') + 1;  // 0 where there is none
  error_.line = static_cast<std::uint32_t>(1 + std::ranges::count(before, '\n'));
  error_.column = static_cast<std::uint32_t>(before.size() - line_start + (fault_at_ != end_));
}

}  // namespace json
