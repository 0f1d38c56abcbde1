// Reader: records, with the parts that are flattened into them. Included by read.cpp.
#pragma once

#include "json/reader.h"
#include "json/wording.h"

namespace json {

// The place of a key in the list, or the list's size.
inline std::size_t find_field(std::span<const Field> list, std::string_view key) {
  std::size_t i = 0;
  while (i < list.size() && (list[i].key != key || list[i].part)) ++i;
  return i;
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
    const bool predicted =
        way_ == Way::quick && i < list.size() && !list[i].part && !(seen >> i & 1) && in_.next_is(inside, list[i]);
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

}  // namespace json
