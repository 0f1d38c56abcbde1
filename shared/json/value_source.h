// Walks a value tree for the record reader (reader.h). Its faults have no position.
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "json/error.h"
#include "json/number.h"
#include "json/source.h"
#include "json/type.h"
#include "json/types.h"
#include "json/value.h"
#include "json/write.h"

namespace json {

class ValueSource {
 public:
  struct Inside {
    const Value* element = nullptr;
    const Value* elements_end = nullptr;
    const Object::Member* member = nullptr;
    const Object::Member* members_end = nullptr;
    std::size_t size = 0;
  };
  using Mark = const Value*;

  ValueSource(const Value& value, Error& error) : at_(&value), error_(error) {}

  Style style() const { return Style::tree; }

  Kind peek() const {
    constexpr Kind kinds[] = {Kind::null,   Kind::boolean, Kind::number, Kind::number,
                              Kind::number, Kind::string,  Kind::array,  Kind::object};
    return kinds[static_cast<std::size_t>(at_->kind())];
  }

  bool null() { return true; }
  bool boolean(bool& b) {
    b = *at_->boolean();
    return true;
  }
  bool number(Number& n) {
    n = number_of(*at_);
    return true;
  }
  bool string(std::string_view& s) {
    s = *at_->string();
    return true;
  }
  bool value(Value& value) {
    value = *at_;
    return true;
  }
  bool raw(std::string& text) {
    text.clear();
    append(text, type_of<Value>(), at_, {});
    return true;
  }

  bool enter(Inside& inside) {
    if (const Array* a = at_->array()) {
      inside = {.element = a->data(), .elements_end = a->data() + a->size(), .size = a->size()};
    } else {
      const Object& o = *at_->object();
      inside = {.member = std::to_address(o.begin()), .members_end = std::to_address(o.end()), .size = o.size()};
    }
    return true;
  }
  Next next_element(Inside& inside) {
    if (inside.element == inside.elements_end) return Next::over;
    at_ = inside.element++;
    return Next::more;
  }
  Next next_member(Inside& inside, std::string_view& key) {
    if (inside.member == inside.members_end) return Next::over;
    key = inside.member->first;
    at_ = &inside.member++->second;
    return Next::more;
  }
  bool next_is(Inside& inside, const Field& field) {
    if (inside.member == inside.members_end || inside.member->first != field.key) return false;
    at_ = &inside.member++->second;
    return true;
  }
  bool tag_is_first(std::string_view) const { return false; }  // looking for it costs nothing here
  bool colon() { return true; }
  bool end_of_elements(Inside& inside, std::size_t) {
    if (inside.element == inside.elements_end) return true;
    return data_error(Error::Reason::other,
                      "invalid length " + std::to_string(inside.size) + ", expected fewer elements in array");
  }

  bool enter_single(Inside& inside, std::string_view& key) {
    enter(inside);
    if (inside.size == 1) return next_member(inside, key) == Next::more;
    return data_error(Error::Reason::other, "invalid value: map, expected map with a single key");
  }
  bool leave_single(Inside&) { return true; }

  bool skip() { return true; }

  Mark mark() const { return at_; }
  class Held {
   public:
    Held(ValueSource& source, Mark mark) : source_(source), at_(std::exchange(source.at_, mark)) {}
    ~Held() { source_.at_ = at_; }
    Held(const Held&) = delete;

   private:
    ValueSource& source_;
    const Value* at_;
  };

  bool data_error(Error::Reason reason, std::string text) {
    error_ = {.kind = Error::Kind::data, .reason = reason, .text = std::move(text)};
    return false;
  }
  bool no_value() { return false; }  // a tree always has one

 private:
  const Value* at_;
  Error& error_;
};

}  // namespace json
