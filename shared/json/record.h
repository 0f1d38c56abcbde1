// The vocabulary in which a record is described; json.h explains the words. What they return is made into the table
// that readers and writers walk by types.h.
#pragma once

#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "json/type.h"
#include "json/types.h"

namespace json {

inline constexpr Unknown open = Unknown::skipped;
inline constexpr Unknown closed = Unknown::refused;

inline constexpr struct Defaulted {
} defaulted;
inline constexpr struct Omitted {
} omitted;
inline constexpr struct Unwritten {
} unwritten;
inline constexpr struct Mandatory {
} mandatory;
inline constexpr struct Secret {
} secret;
inline constexpr struct ByName {
} by_name;

template <class T, class M>
constexpr std::uint32_t offset_of(M T::*member) {
  // Where we build, a pointer to a data member is its offset. It isn't known before run time only because the
  // language keeps it from constant expressions.
  return static_cast<std::uint32_t>(std::bit_cast<std::ptrdiff_t>(member));
}

template <class T, class M>
constexpr Field member(std::string_view key, M T::*m) {
  return {.key = key, .type = table_of<M>(), .offset = offset_of(m), .required = !is_optional<M>};
}
template <class T, class M>
constexpr Field member(std::string_view key, M T::*m, Defaulted) {
  Field field = member(key, m);
  field.required = false;
  field.defaulted = true;
  return field;
}
template <class T, class M>
constexpr Field member(std::string_view key, M T::*m, Unwritten) {
  Field field = member(key, m, defaulted);
  field.unwritten = true;
  return field;
}
template <class T, class M>
constexpr Field member(std::string_view key, std::optional<M> T::*m, Omitted) {
  Field field = member(key, m);
  field.omitted = true;
  return field;
}
template <class T, class M>
constexpr Field member(std::string_view key, std::optional<M> T::*m, Mandatory) {
  Field field = member(key, m);
  field.required = true;
  return field;
}
template <class T, class M>
constexpr Field member(std::string_view key, M T::*m, Secret) {
  Field field = member(key, m);
  field.unwritten = true;
  return field;
}
template <class T, class M>
constexpr Field flattened(M T::*m) {
  return {.type = table_of<M>(), .offset = offset_of(m), .required = false, .part = true};
}

template <std::same_as<Field>... F>
constexpr RecordDescription<sizeof...(F)> record(std::string_view name, Unknown unknown, F... fields) {
  return {Type::Shape::record, "struct", name, unknown, {fields...}};
}
template <std::same_as<Field>... F>
constexpr RecordDescription<sizeof...(F)> variant_record(std::string_view name, Unknown unknown, F... fields) {
  return {Type::Shape::record, "struct variant", name, unknown, {fields...}};
}
template <class T, class... M>
constexpr RecordDescription<sizeof...(M)> variant_tuple(std::string_view name, M T::*... members) {
  return {Type::Shape::tuple,
          "tuple variant",
          name,
          closed,
          {Field{.type = table_of<M>(), .offset = offset_of(members)}...}};
}

inline constexpr UnitDescription unit;

template <std::convertible_to<std::string_view>... N>
constexpr NamesDescription<sizeof...(N)> names(std::string_view name, N... variants) {
  return {name, {std::string_view(variants)...}};
}

inline constexpr Tagging external{};
inline constexpr Tagging untagged{.kind = Tagging::Kind::untagged};
constexpr Tagging internal(std::string_view tag) { return {.kind = Tagging::Kind::internal, .tag = tag}; }
constexpr Tagging internal(std::string_view tag, ByName) {
  return {.kind = Tagging::Kind::internal, .tag = tag, .counted = false};
}
constexpr Tagging adjacent(std::string_view tag, std::string_view content, Unknown unknown = closed) {
  return {.kind = Tagging::Kind::adjacent, .tag = tag, .content = content, .unknown = unknown};
}

template <class T, std::convertible_to<std::string_view>... N>
constexpr ChoiceDescription<sizeof...(N)> choice(std::string_view name, Tagging tagging, N... variants) {
  static_assert(sizeof...(N) == alternative_count<T>, "one name for each alternative");
  return {name, tagging, {std::string_view(variants)...}};
}

template <class T, class M>
constexpr WrappedDescription wrapped(M T::*m) {
  return {table_of<M>(), offset_of(m)};
}

template <class T>
constexpr TextDescription<T> text(std::string_view expectation, ParseText<T> parse, PrintText<T> print) {
  return {expectation, parse, print};
}

template <class T, class Wire>
constexpr ThroughDescription<T, Wire> through(FromWire<T, Wire> from, ToWire<T, Wire> to) {
  return {from, to};
}

}  // namespace json
