// Reads a record from a source by its table. One reader serves all records; it is compiled once for texts and once
// for value trees (read.cpp). It stops at the first fault, in the order of the input.
#pragma once

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "json/number.h"
#include "json/raw.h"
#include "json/source.h"
#include "json/type.h"
#include "json/value.h"
#include "json/wording.h"

namespace json {

// The place of a key in the list, or the list's size.
inline std::size_t find_field(std::span<const Field> list, std::string_view key) {
  std::size_t i = 0;
  while (i < list.size() && (list[i].key != key || list[i].part)) ++i;
  return i;
}

template <class Source>
class Reader {
 public:
  // A quick reader takes what an exact one takes, and fails where that fails, but may name another of several faults.
  enum class Way : std::uint8_t { quick, exact };

  Reader(Source& in, Way way) : in_(in), way_(way) {}

  // `o` is a fresh object of that type.
  bool read(const Type& type, void* o);

 private:
  using Shape = Type::Shape;
  using Inside = typename Source::Inside;
  using Held = typename Source::Held;

  // A member that may belong to a flattened part, which is read when the record's own members are complete.
  struct Aside {
    std::string key;
    typename Source::Mark value;
    bool taken = false;
  };
  struct Target {
    Reader* reader;
    const Type* type;
    std::string_view key = {};
    bool filled = false;
  };

  bool boolean(bool& b);
  bool text(const Type& type, void* o);
  template <class T>
  bool integer(std::string_view width, void* o);
  template <class T>
  bool floating(std::string_view width, void* o);
  bool object(Object& o);
  bool list(const Type& type, void* o);
  bool set(const Type& type, void* o);
  bool map(const Type& type, void* o);
  bool key(const Type& type, std::string_view text, void* o);
  bool through(const Type& type, void* o);
  bool names(const Type& type, void* o);

  bool record(const Type& type, void* o);
  // `tag` stands among the members and belongs to a choice around the record.
  bool members(const Type& type, Inside& inside, void* o, std::string_view tag, bool tag_taken);
  bool undeclared(const Type& type, std::string_view key, bool put_aside, std::string_view tag, bool tag_taken);
  bool elements(const Type& type, Inside& inside, void* o);
  bool complete(const Fields& fields, std::uint64_t seen);
  bool parts(const Type& type, std::size_t from, void* o);
  bool flattened(const Type& type, std::size_t from, void* o);
  bool flattened_record(const Type& type, std::size_t from, void* o);
  bool flattened_choice(const Type& type, std::size_t from, void* o);

  bool choice(const Type& type, void* o);
  bool external(const Type& type, void* o);
  bool internal(const Type& type, void* o);
  bool internal_at_once(const Type& type, void* o);
  bool adjacent(const Type& type, void* o);
  bool adjacent_members(const Type& type, void* o);
  bool untagged(const Type& type, void* o);
  bool content(const Type& type, std::size_t index, void* o);
  bool no_content(std::string_view expected);
  bool variant_name(std::string_view name, std::span<const std::string_view> names, std::size_t& index);
  bool variant_identifier(std::span<const std::string_view> names, bool counted, std::size_t& index);
  bool external_name(std::span<const std::string_view> names, std::size_t& index);

  static bool fill(void* target, void* o);
  static bool fill_key(void* target, void* o);

  bool wrong_type(std::string_view expected);
  bool error(std::string text, Error::Reason reason = Error::Reason::other) {
    return in_.data_error(reason, std::move(text));
  }

  Source& in_;
  const Way way_;
  bool by_key_ = false;       // members come in the order of their keys, not in that of the description
  std::vector<Aside> aside_;  // of all records that are being read, the innermost one's last
  // The tag of an internally tagged choice, which stands among the members of its content. The object that is read
  // next takes it.
  std::string_view tag_;
};

template <class Source>
bool Reader<Source>::read(const Type& type, void* o) {
  switch (type.shape) {
    case Shape::boolean:
      return boolean(*static_cast<bool*>(o));
    case Shape::u8:
      return integer<std::uint8_t>("u8", o);
    case Shape::u16:
      return integer<std::uint16_t>("u16", o);
    case Shape::u32:
      return integer<std::uint32_t>("u32", o);
    case Shape::u64:
      return integer<std::uint64_t>("u64", o);
    case Shape::i8:
      return integer<std::int8_t>("i8", o);
    case Shape::i16:
      return integer<std::int16_t>("i16", o);
    case Shape::i32:
      return integer<std::int32_t>("i32", o);
    case Shape::i64:
      return integer<std::int64_t>("i64", o);
    case Shape::f32:
      return floating<float>("f32", o);
    case Shape::f64:
      return floating<double>("f64", o);
    case Shape::text:
    case Shape::spelled:
      return text(type, o);
    case Shape::value:
      return in_.value(*static_cast<Value*>(o));
    case Shape::object:
      return object(*static_cast<Object*>(o));
    case Shape::raw:
      return in_.raw(static_cast<Raw*>(o)->text);
    case Shape::null:
      return no_content("unit");
    case Shape::optional:
      if (in_.peek() != Kind::null) return read(*type.inner, type.holder.emplace(o));
      type.holder.reset(o);
      return in_.null();
    case Shape::pointer:
      return read(*type.inner, type.holder.emplace(o));
    case Shape::list:
      return list(type, o);
    case Shape::set:
      return set(type, o);
    case Shape::map:
      return map(type, o);
    case Shape::wrapped:
      return read(*type.inner, static_cast<char*>(o) + type.offset);
    case Shape::through:
      return through(type, o);
    case Shape::names:
      return names(type, o);
    case Shape::record:
    case Shape::tuple:
      return record(type, o);
    case Shape::choice:
      return choice(type, o);
    case Shape::undescribed:
      break;
  }
  used_too_early();
}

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
  const double d = n.as_double();
  constexpr double most = std::numeric_limits<T>::max();
  constexpr T infinite = std::numeric_limits<T>::infinity();
  *static_cast<T*>(o) = d > most ? infinite : d < -most ? -infinite : static_cast<T>(d);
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

template <class Source>
bool Reader<Source>::names(const Type& type, void* o) {
  std::size_t index = 0;
  if (!external_name(type.names, index)) return false;
  std::memcpy(o, &index, type.size);
  return true;
}

template <class Source>
bool Reader<Source>::record(const Type& type, void* o) {
  const Kind kind = in_.peek();
  Inside inside;
  if (kind == Kind::object && type.shape == Shape::record) {
    const std::string_view tag = std::exchange(tag_, {});
    return in_.enter(inside) && members(type, inside, o, tag, false);
  }
  if (kind != Kind::array || type.has_parts()) return wrong_type(wording::record(type));
  return in_.enter(inside) && elements(type, inside, o);
}

template <class Source>
bool Reader<Source>::members(const Type& type, Inside& inside, void* o, std::string_view tag, bool tag_taken) {
  // Exactly speaking, members of flattened parts are put aside until the object is complete, and read then.
  const bool put_aside = type.has_parts() && (way_ == Way::exact || type.flat.list.empty());
  const Fields& fields = put_aside ? type.fields : type.flat;
  const std::span<const Field> list = fields.list;
  const std::size_t from = aside_.size();
  std::uint64_t seen = 0;
  std::size_t in_turn = 0;
  std::size_t by_key = list.empty() ? 0 : list[0].sorted;
  while (true) {
    std::size_t i = by_key_ ? by_key : in_turn;
    const bool predicted = way_ == Way::quick && i < list.size() && !list[i].part && in_.next_is(inside, list[i]);
    if (!predicted) {
      std::string_view key;
      const Next next = in_.next_member(inside, key);
      if (next == Next::failed) return false;
      if (next == Next::over) break;
      i = find_field(list, key);
      if (i == list.size()) {
        if (!undeclared(type, key, put_aside, tag, tag_taken)) return false;
        continue;
      }
      if (seen >> i & 1) return error(wording::duplicate_field(key));
      if (!in_.colon()) return false;
      if (in_turn != by_key && (i == in_turn || i == by_key)) by_key_ = i == by_key;
    }
    seen |= std::uint64_t{1} << i;
    if (!read(*list[i].type, static_cast<char*>(o) + list[i].offset)) return false;
    in_turn = i + 1;
    by_key = list[i].successor;
  }
  if (!complete(fields, seen)) return false;
  if (!put_aside) return true;

  if (!parts(type, from, o)) return false;
  for (std::size_t i = from; i < aside_.size() && type.unknown == Unknown::refused; ++i) {
    if (!aside_[i].taken) return error("unknown field `" + aside_[i].key + "`", Error::Reason::unknown_field);
  }
  aside_.resize(from);
  return true;
}

// A key that is none of the record's own.
template <class Source>
bool Reader<Source>::undeclared(const Type& type, std::string_view key, bool put_aside, std::string_view tag,
                                bool tag_taken) {
  if (!tag.empty() && key == tag) {
    return tag_taken ? error(wording::duplicate_field(key)) : in_.colon() && in_.skip();
  }
  if (put_aside) {
    aside_.push_back({std::string(key), {}});
    if (!in_.colon()) return false;
    aside_.back().value = in_.mark();
    return in_.skip();
  }
  if (type.unknown == Unknown::refused) {
    return error(wording::unknown_field(key, type), Error::Reason::unknown_field);
  }
  return in_.colon() && in_.skip();
}

template <class Source>
bool Reader<Source>::complete(const Fields& fields, std::uint64_t seen) {
  const std::uint64_t missing = fields.required & ~seen;
  if (!missing) return true;
  return error(wording::missing_field(fields.list[std::countr_zero(missing)].key), Error::Reason::missing_field);
}

template <class Source>
bool Reader<Source>::elements(const Type& type, Inside& inside, void* o) {
  bool over = false;
  const std::span<const Field> list = type.fields.list;
  for (std::size_t i = 0; i < list.size(); ++i) {
    const Field& field = list[i];
    if (!over) {
      const Next next = in_.next_element(inside);
      if (next == Next::failed) return false;
      over = next == Next::over;
    }
    if (!over) {
      if (!read(*field.type, static_cast<char*>(o) + field.offset)) return false;
    } else if (!field.defaulted) {
      return error(wording::invalid_length(i, wording::record_with_size(type)));
    }
  }
  return over || in_.end_of_elements(inside, list.size());
}

template <class Source>
bool Reader<Source>::parts(const Type& type, std::size_t from, void* o) {
  for (const Field& field : type.fields.list) {
    if (field.part && !flattened(*field.type, from, static_cast<char*>(o) + field.offset)) return false;
  }
  return true;
}

// Takes what belongs to the part from the members that were put aside.
template <class Source>
bool Reader<Source>::flattened(const Type& type, std::size_t from, void* o) {
  switch (type.shape) {
    case Shape::record:
      return flattened_record(type, from, o);
    case Shape::choice:
      return flattened_choice(type, from, o);
    case Shape::wrapped:
      return flattened(*type.inner, from, static_cast<char*>(o) + type.offset);
    case Shape::pointer:
      return flattened(*type.inner, from, type.holder.emplace(o));
    default:
      break;
  }
  std::vector<Object::Member> members;
  for (std::size_t i = from; i < aside_.size(); ++i) {
    if (std::exchange(aside_[i].taken, true)) continue;
    const Held held(in_, aside_[i].value);
    members.emplace_back(aside_[i].key, Value());
    if (!in_.value(members.back().second)) return false;
  }
  Object object = Object::from_members(std::move(members));
  if (type.shape == Shape::object)
    *static_cast<Object*>(o) = std::move(object);
  else
    *static_cast<Value*>(o) = std::move(object);
  return true;
}

template <class Source>
bool Reader<Source>::flattened_record(const Type& type, std::size_t from, void* o) {
  const std::span<const Field> list = type.fields.list;
  std::uint64_t seen = 0;
  for (std::size_t i = from, size = aside_.size(); i < size; ++i) {
    const std::size_t f = aside_[i].taken ? list.size() : find_field(list, aside_[i].key);
    if (f == list.size()) continue;
    aside_[i].taken = true;
    if (seen >> f & 1) return error(wording::duplicate_field(list[f].key));
    seen |= std::uint64_t{1} << f;
    const Held held(in_, aside_[i].value);
    if (!read(*list[f].type, static_cast<char*>(o) + list[f].offset)) return false;
  }
  return complete(type.fields, seen) && parts(type, from, o);
}

template <class Source>
bool Reader<Source>::flattened_choice(const Type& type, std::size_t from, void* o) {
  const bool beside = type.tagging.kind == Tagging::Kind::adjacent;
  const Aside* tag = nullptr;
  const Aside* data = nullptr;
  for (std::size_t i = from; i < aside_.size(); ++i) {
    Aside& member = aside_[i];
    const bool is_tag = member.key == type.tagging.tag;
    if (member.taken || !(is_tag || (beside && member.key == type.tagging.content))) continue;
    member.taken = true;
    if (std::exchange(is_tag ? tag : data, &member)) return error(wording::duplicate_field(member.key));
  }
  if (!tag) return error(wording::missing_field(type.tagging.tag), Error::Reason::missing_field);

  std::size_t index = 0;
  {
    const Held held(in_, tag->value);
    if (!variant_identifier(type.names, true, index)) return false;
  }
  void* const alternative = type.choice.emplace(o, index);
  const Type* const inner = type.contents[index];
  if (!beside) return !inner || flattened(*inner, from, alternative);
  if (!data) {
    if (!inner || inner->shape == Shape::optional) return true;
    return error(wording::missing_field(type.tagging.content), Error::Reason::missing_field);
  }
  const Held held(in_, data->value);
  if (!inner) return no_content(wording::unit_variant(type, index));
  // Here alone a record has no array form.
  if (inner->shape == Shape::record && in_.peek() == Kind::array) return wrong_type(wording::record(*inner));
  return read(*inner, alternative);
}

template <class Source>
bool Reader<Source>::choice(const Type& type, void* o) {
  switch (type.tagging.kind) {
    case Tagging::Kind::external:
      return external(type, o);
    case Tagging::Kind::internal:
      return internal(type, o);
    case Tagging::Kind::adjacent:
      return adjacent(type, o);
    case Tagging::Kind::untagged:
      return untagged(type, o);
  }
  return false;
}

template <class Source>
bool Reader<Source>::variant_name(std::string_view name, std::span<const std::string_view> names, std::size_t& index) {
  for (index = 0; index < names.size(); ++index) {
    if (names[index] == name) return true;
  }
  return error(wording::unknown_variant(name, names));
}

// Where a tag was held back, its place in the list of variants serves as well.
template <class Source>
bool Reader<Source>::variant_identifier(std::span<const std::string_view> names, bool counted, std::size_t& index) {
  const Kind kind = in_.peek();
  std::string_view name;
  if (kind == Kind::string) return in_.string(name) && variant_name(name, names, index);
  if (kind != Kind::number || !counted) return wrong_type("variant identifier");
  Number n;
  if (!in_.number(n)) return false;
  if (n.kind != Number::Kind::u64) {
    return error(wording::invalid_type(wording::number(n), "variant identifier"), Error::Reason::invalid_type);
  }
  index = n.u64;
  if (index < names.size()) return true;
  return error(wording::invalid_value(wording::number(n), "variant index 0 <= i < " + std::to_string(names.size())));
}

// A variant without content: its name, or an object that has the name for its only key, and null.
template <class Source>
bool Reader<Source>::external_name(std::span<const std::string_view> names, std::size_t& index) {
  const Kind kind = in_.peek();
  std::string_view name;
  if (kind == Kind::string) return in_.string(name) && variant_name(name, names, index);
  if (kind != Kind::object) return in_.style() == Style::text ? in_.no_value() : wrong_type("string or map");
  Inside inside;
  return in_.enter_single(inside, name) && variant_name(name, names, index) && in_.colon() && no_content("unit") &&
         in_.leave_single(inside);
}

template <class Source>
bool Reader<Source>::no_content(std::string_view expected) {
  return in_.peek() == Kind::null ? in_.null() : wrong_type(expected);
}

template <class Source>
bool Reader<Source>::external(const Type& type, void* o) {
  const Kind kind = in_.peek();
  std::string_view name;
  std::size_t index = 0;
  if (kind == Kind::string) {
    if (!in_.string(name) || !variant_name(name, type.names, index)) return false;
    if (type.contents[index]) {
      return error(wording::invalid_type("unit variant", wording::content_kind(*type.contents[index])),
                   Error::Reason::invalid_type);
    }
    type.choice.emplace(o, index);
    return true;
  }
  if (kind != Kind::object) return in_.style() == Style::text ? in_.no_value() : wrong_type("string or map");
  Inside inside;
  if (!in_.enter_single(inside, name) || !variant_name(name, type.names, index) || !in_.colon()) return false;
  void* const alternative = type.choice.emplace(o, index);
  const Type* const inner = type.contents[index];
  return (inner ? read(*inner, alternative) : no_content("unit")) && in_.leave_single(inside);
}

template <class Source>
bool Reader<Source>::internal(const Type& type, void* o) {
  const Kind kind = in_.peek();
  if (kind != Kind::object && kind != Kind::array)
    return wrong_type("internally tagged enum " + std::string(type.name));
  std::size_t index = 0;
  Inside inside;
  const auto only_members = [](const Type* inner) {
    return !inner || inner->shape == Shape::record || inner->shape == Shape::null;
  };
  if (way_ == Way::quick && in_.tag_is_first(type.tagging.tag) && std::ranges::all_of(type.contents, only_members)) {
    return internal_at_once(type, o);
  }

  const auto whole = in_.mark();
  if (!in_.skip()) return false;
  const Held held(in_, whole);
  if (!in_.enter(inside)) return false;
  if (kind == Kind::array) {
    const Next next = in_.next_element(inside);
    if (next == Next::over) return error(wording::missing_field(type.tagging.tag), Error::Reason::missing_field);
    if (next == Next::failed || !variant_identifier(type.names, true, index)) return false;
    void* const alternative = type.choice.emplace(o, index);
    const Type* const inner = type.contents[index];
    return !inner || elements(*inner, inside, alternative);
  }

  bool found = false;
  std::string_view key;
  Next next = Next::over;
  while ((next = in_.next_member(inside, key)) == Next::more) {
    const bool is_tag = key == type.tagging.tag;
    if (is_tag && found) return error(wording::duplicate_field(key));
    if (!in_.colon() || !(is_tag ? variant_identifier(type.names, true, index) : in_.skip())) return false;
    found |= is_tag;
  }
  if (next == Next::failed) return false;
  if (!found) return error(wording::missing_field(type.tagging.tag), Error::Reason::missing_field);

  void* const alternative = type.choice.emplace(o, index);
  const Type* const inner = type.contents[index];
  if (!inner || inner->shape == Shape::null) return true;
  const Held again(in_, whole);
  tag_ = type.tagging.tag;
  const bool read = this->read(*inner, alternative);
  tag_ = {};
  return read;
}

template <class Source>
bool Reader<Source>::internal_at_once(const Type& type, void* o) {
  static constexpr Type no_fields{.shape = Shape::record};
  std::size_t index = 0;
  std::string_view tag;
  Inside inside;
  if (!in_.enter(inside) || in_.next_member(inside, tag) != Next::more || !in_.colon() ||
      !variant_identifier(type.names, true, index)) {
    return false;
  }
  void* const alternative = type.choice.emplace(o, index);
  const Type* const inner = type.contents[index];
  return members(inner && inner->shape == Shape::record ? *inner : no_fields, inside, alternative, type.tagging.tag,
                 true);
}

template <class Source>
bool Reader<Source>::adjacent(const Type& type, void* o) {
  const Kind kind = in_.peek();
  if (kind == Kind::object) return adjacent_members(type, o);
  const auto expected = "adjacently tagged enum " + std::string(type.name);
  if (kind != Kind::array) return wrong_type(expected);

  Inside inside;
  if (!in_.enter(inside)) return false;
  std::size_t index = 0;
  for (std::size_t i = 0; i < 2; ++i) {
    const Next next = in_.next_element(inside);
    if (next == Next::over) return error(wording::invalid_length(i, expected));
    if (next == Next::failed) return false;
    const bool read =
        i == 0 ? variant_identifier(type.names, in_.style() == Style::held, index) : content(type, index, o);
    if (!read) return false;
  }
  return in_.end_of_elements(inside, 2);
}

template <class Source>
bool Reader<Source>::content(const Type& type, std::size_t index, void* o) {
  void* const alternative = type.choice.emplace(o, index);
  const Type* const inner = type.contents[index];
  return inner ? read(*inner, alternative) : no_content(wording::unit_variant(type, index));
}

template <class Source>
bool Reader<Source>::adjacent_members(const Type& type, void* o) {
  const Tagging& tagging = type.tagging;
  std::size_t index = 0;
  bool has_tag = false;
  bool has_content = false;
  typename Source::Mark early = {};  // the content, where it comes before the tag
  Inside inside;
  if (!in_.enter(inside)) return false;
  std::string_view key;
  Next next = Next::over;
  while ((next = in_.next_member(inside, key)) == Next::more) {
    if (key == tagging.tag) {
      if (std::exchange(has_tag, true)) return error(wording::duplicate_field(key));
      if (!in_.colon() || !external_name(type.names, index)) return false;
      if (!has_content) continue;
      const Held held(in_, early);
      if (!content(type, index, o)) return false;
    } else if (key == tagging.content) {
      if (std::exchange(has_content, true)) return error(wording::duplicate_field(key));
      if (!in_.colon()) return false;
      early = in_.mark();
      if (!(has_tag ? content(type, index, o) : in_.skip())) return false;
    } else if (tagging.unknown == Unknown::refused) {
      return error(wording::invalid_value(wording::string(key), wording::either(tagging.tag, tagging.content)));
    } else if (!in_.colon() || !in_.skip()) {
      return false;
    }
  }
  if (next == Next::failed) return false;
  if (!has_tag) return error(wording::missing_field(tagging.tag), Error::Reason::missing_field);
  if (has_content) return true;
  const Type* const inner = type.contents[index];
  if (inner && inner->shape != Shape::optional) {
    return error(wording::missing_field(tagging.content), Error::Reason::missing_field);
  }
  type.choice.emplace(o, index);
  return true;
}

template <class Source>
bool Reader<Source>::untagged(const Type& type, void* o) {
  const auto whole = in_.mark();
  if (!in_.skip()) return false;
  const std::size_t aside = aside_.size();
  for (std::size_t i = 0; i < type.contents.size(); ++i) {
    const Held held(in_, whole);
    void* const alternative = type.choice.emplace(o, i);
    if (type.contents[i] ? read(*type.contents[i], alternative) : no_content("unit")) return true;
    aside_.resize(aside);
    tag_ = {};
  }
  return error("data did not match any variant of untagged enum " + std::string(type.name));
}

}  // namespace json
