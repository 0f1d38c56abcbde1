// Reader: enumerations and choices in their four taggings. Included by read.cpp.
#pragma once

#include "json/reader.h"
#include "json/wording.h"

namespace json {

template <class Source>
bool Reader<Source>::names(const Type& type, void* o) {
  std::size_t index = 0;
  if (!external_name(type.names, index)) return false;
  std::memcpy(o, &index, type.size);
  return true;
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
  if (kind != Kind::object && kind != Kind::array) {
    return wrong_type("internally tagged enum " + std::string(type.name));
  }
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
    if (next == Next::failed || !variant_identifier(type.names, type.tagging.counted, index)) return false;
    void* const alternative = type.choice.emplace(o, index);
    const Type* const inner = type.contents[index];
    return inner ? elements(*inner, inside, alternative) : in_.end_of_elements(inside, 0);
  }

  bool found = false;
  std::string_view key;
  Next next = Next::over;
  while ((next = in_.next_member(inside, key)) == Next::more) {
    const bool is_tag = key == type.tagging.tag;
    if (is_tag && found) return error(wording::duplicate_field(key));
    if (!in_.colon() || !(is_tag ? variant_identifier(type.names, type.tagging.counted, index) : in_.skip()))
      return false;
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
      !variant_identifier(type.names, type.tagging.counted, index)) {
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
      if (!in_.colon()) return false;
      const bool counted = in_.style() == Style::held && in_.peek() == Kind::number;
      const bool read = counted ? variant_identifier(type.names, true, index) : external_name(type.names, index);
      if (!read) return false;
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
