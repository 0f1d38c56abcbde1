#include "json/text_source.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace json {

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
      return at_ != end_ && *at_ >= '0' && *at_ <= '9' ? Kind::number : Kind::none;
  }
}

bool TextSource::null() { return word("null"); }

bool TextSource::boolean(bool& b) {
  b = *at_ == 't';
  return word(b ? "true" : "false");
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
  value = nullptr;  // it may hold what a first attempt left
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
