// Reader: plain values, containers, and types with a form of their own. Included by read.cpp.
#pragma once

#include "json/reader.h"
#include "json/wording.h"

namespace json {

template <class Source>
bool Reader<Source>::fill(void* target, void* o) {
  auto& t = *static_cast<Target*>(target);
  return t.filled = t.reader->read(*t.type, o);
}

template <class Source>
bool Reader<Source>::fill_key(void* target, void* o) {
  const auto& t = *static_cast<Target*>(target);
  return t.reader->key(*t.type, t.key, o);
}

template <class Source>
bool Reader<Source>::wrong_type(std::string_view expected) {
  bool b = false;
  Number n;
  std::string_view s;
  Inside inside;
  std::string found;
  switch (in_.peek()) {
    case Kind::null:
      if (!in_.null()) return false;
      found = "null";
      break;
    case Kind::boolean:
      if (!in_.boolean(b)) return false;
      found = b ? "boolean `true`" : "boolean `false`";
      break;
    case Kind::number:
      if (!in_.number(n)) return false;
      found = wording::number(n);
      break;
    case Kind::string:
      if (!in_.string(s)) return false;
      found = wording::string(s);
      break;
    case Kind::array:
      if (!in_.enter(inside)) return false;
      found = "sequence";
      break;
    case Kind::object:
      if (!in_.enter(inside)) return false;
      found = "map";
      break;
    case Kind::none:
      return in_.no_value();
  }
  return error(wording::invalid_type(found, expected), Error::Reason::invalid_type);
}

template <class Source>
bool Reader<Source>::boolean(bool& b) {
  return in_.peek() == Kind::boolean ? in_.boolean(b) : wrong_type("a boolean");
}

template <class Source>
template <class T>
bool Reader<Source>::integer(std::string_view width, void* o) {
  if (in_.peek() != Kind::number) return wrong_type(width);
  Number n;
  if (!in_.number(n)) return false;
  if (n.kind == Number::Kind::f64) {
    return error(wording::invalid_type(wording::number(n), width), Error::Reason::invalid_type);
  }
  const bool fits = n.kind == Number::Kind::u64 ? std::in_range<T>(n.u64) : std::in_range<T>(n.i64);
  if (!fits) return error(wording::invalid_value(wording::number(n), width));
  *static_cast<T*>(o) = static_cast<T>(n.u64);
  return true;
}

template <class Source>
template <class T>
bool Reader<Source>::floating(std::string_view width, void* o) {
  if (in_.peek() != Kind::number) return wrong_type(width);
  Number n;
  if (!in_.number(n)) return false;
  // Nothing becomes infinite: that would be written as null, which is no number to the next reader.
  constexpr double most = std::numeric_limits<T>::max();
  *static_cast<T*>(o) = static_cast<T>(std::clamp(n.as_double(), -most, most));
  return true;
}

template <class Source>
bool Reader<Source>::text(const Type& type, void* o) {
  if (in_.peek() != Kind::string) return wrong_type(type.shape == Shape::text ? "a string" : type.name);
  std::string_view s;
  return in_.string(s) && key(type, s, o);
}

// Also what a string stands for where it is no key.
template <class Source>
bool Reader<Source>::key(const Type& type, std::string_view text, void* o) {
  switch (type.shape) {
    case Shape::text:
      static_cast<std::string*>(o)->assign(text);
      return true;
    case Shape::wrapped:
      return key(*type.inner, text, static_cast<char*>(o) + type.offset);
    case Shape::spelled: {
      std::string fault;
      return type.spelled.parse(type, text, o, fault) || error(std::move(fault));
    }
    case Shape::names: {
      std::size_t index = 0;
      if (!variant_name(text, type.names, index)) return false;
      std::memcpy(o, &index, type.size);
      return true;
    }
    default:
      return error(wording::invalid_type(wording::string(text), "a key"));
  }
}

template <class Source>
bool Reader<Source>::object(Object& o) {
  if (in_.peek() != Kind::object) return wrong_type("a map");
  const std::string_view tag = std::exchange(tag_, {});
  Value value;
  if (!in_.value(value)) return false;
  o = std::move(*value.object());
  if (!tag.empty()) o.erase(tag);
  return true;
}

template <class Source>
bool Reader<Source>::list(const Type& type, void* o) {
  if (in_.peek() != Kind::array) return wrong_type("a sequence");
  Inside inside;
  if (!in_.enter(inside)) return false;
  type.list.clear(o);
  Next next = Next::over;
  while ((next = in_.next_element(inside)) == Next::more) {
    if (!read(*type.inner, type.list.append(o))) return false;
  }
  return next == Next::over;
}

template <class Source>
bool Reader<Source>::set(const Type& type, void* o) {
  if (in_.peek() != Kind::array) return wrong_type("a sequence");
  Inside inside;
  if (!in_.enter(inside)) return false;
  type.set.clear(o);
  Target element{this, type.inner};
  Next next = Next::over;
  while ((next = in_.next_element(inside)) == Next::more) {
    if (!type.set.insert(o, &element, fill)) return false;
  }
  return next == Next::over;
}

template <class Source>
bool Reader<Source>::map(const Type& type, void* o) {
  if (in_.peek() != Kind::object) return wrong_type("a map");
  const std::string_view tag = std::exchange(tag_, {});
  Inside inside;
  if (!in_.enter(inside)) return false;
  type.map.clear(o);
  Target target{this, type.key};
  Next next = Next::over;
  while ((next = in_.next_member(inside, target.key)) == Next::more) {
    if (!tag.empty() && target.key == tag) {
      if (!in_.colon() || !in_.skip()) return false;
      continue;
    }
    void* const mapped = type.map.insert(o, &target, fill_key);
    if (!mapped || !in_.colon() || !read(*type.inner, mapped)) return false;
  }
  return next == Next::over;
}

template <class Source>
bool Reader<Source>::through(const Type& type, void* o) {
  Target wire{this, type.inner};
  std::string fault;
  if (type.through.read(type, &wire, fill, o, fault)) return true;
  return wire.filled && error(std::move(fault));
}

}  // namespace json
