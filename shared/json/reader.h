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
    case Shape::usize:
      return integer<Index>("usize", o);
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
  used_unfinished();
}

}  // namespace json
