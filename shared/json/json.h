// Reading and writing records as JSON. A record is a plain struct with one description beside it,
// in its own namespace; everything else follows from that table:
//
//   struct Fault { std::string reason; std::optional<std::uint32_t> line; json::Object extra; };
//   constexpr auto describe(json::As<Fault>) {
//     return json::record("Fault", json::open, json::member("reason", &Fault::reason),
//                         json::member("line", &Fault::line), json::flattened(&Fault::extra));
//   }
//
// The vocabulary of descriptions (record.h):
//   record(name, open | closed, fields...)   open skips unknown keys, closed refuses them
//   variant_record("Event::Interval", ...)   the same for a record that is a choice's variant with fields
//   variant_tuple("Method::X", &T::a, ...)   a variant whose content is an array of its members and nothing else
//   member(key, &T::m)                       required; a std::optional may be missing or null, and is written as null
//   member(key, &T::m, defaulted)            may be missing, also at the end of an array: the member keeps what a fresh
//                                            T holds; null is an error unless the member is a std::optional
//   member(key, &T::m, omitted)              a std::optional that is left out when absent instead of written as null
//   member(key, &T::m, unwritten)            may be missing like a defaulted one, and is never written
//   member(key, &T::m, mandatory)            a std::optional whose key must be there; null means absent
//   member(key, &T::m, secret)               is read like a plain member, and never written
//   flattened(&T::m)                         a record, a choice (internal or adjacent) or a json::Object whose members
//                                            stand beside the others
//   names("Order", "Linear", "Shuffle")      an enum class counted from 0, as a string
//   choice<T>(name, tagging, variants...)    T is or derives from a std::variant, one name per alternative in order;
//                                            tagging: external, internal("type"), adjacent("kind", "data"), untagged.
//                                            adjacent("kind", "data", open) skips other members, else they are refused.
//                                            internal("type", by_name) refuses a variant's number for its name.
//                                            An empty struct without a description is a variant without content.
//                                            An untagged choice can't hold itself: each level would double the time.
//   unit                                     an empty struct that travels as null: a variant whose content is null
//   wrapped(&T::m)                           T travels as its only member does (identifiers); also as a map's key
//   text<T>(expectation, parse, print)       a string with a form of its own; also as a map's key.
//                                            parse: std::expected<T, std::string>(std::string_view)
//                                            print: std::string(const T&)
//   through<T, Wire>(from, to)               T travels as the record Wire does (checks, random defaults, odd shapes).
//                                            from: std::expected<T, std::string>(Wire&&), to: Wire(const T&)
// Known by themselves: bool, integers, float, double, std::string, std::optional, std::vector, std::set,
// std::unordered_set, std::map and std::unordered_map with text keys, std::unique_ptr, std::shared_ptr<const T>,
// json::Value, json::Object, json::Array, json::Raw, json::Members (a map in the order of the text). A pointer travels
// as what it points to and is never null after a read; a record that may hold itself says
// std::optional<std::unique_ptr<T>>.
//
// All functions are free of state: any thread may call them.
#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <string_view>

#include "json/error.h"
#include "json/members.h"
#include "json/raw.h"
#include "json/read.h"
#include "json/record.h"
#include "json/value.h"
#include "json/write.h"

namespace json {

// The text must hold one JSON value and nothing behind it but white space.
template <class T>
std::expected<T, Error> read(std::string_view text) {
  std::expected<T, Error> result;
  Error error;
  if (!read_text(text, type_of<T>(), &*result, error)) result = std::unexpected(std::move(error));
  return result;
}

// From a value tree: the same rules and texts, no positions. (What converts to a Value, a string above all, is a text.)
template <class T, std::same_as<Value> V>
std::expected<T, Error> read(const V& value) {
  std::expected<T, Error> result;
  Error error;
  if (!read_value(value, type_of<T>(), &*result, error)) result = std::unexpected(std::move(error));
  return result;
}

// Members in the order of the description; a Value's in the order of its keys.
template <class T>
std::string compact(const T& record) {
  std::string out;
  append(out, type_of<T>(), &record, {});
  return out;
}
template <class T>
std::string pretty(const T& record) {  // two spaces a level
  std::string out;
  append(out, type_of<T>(), &record, {.pretty = true});
  return out;
}

// The record as a value tree, and its compact and pretty text with every object's keys sorted.
template <class T>
Value value(const T& record) {
  return to_value(type_of<T>(), &record);
}
template <class T>
std::string sorted_compact(const T& record) {
  std::string out;
  append(out, type_of<T>(), &record, {.sorted = true});
  return out;
}
template <class T>
std::string sorted_pretty(const T& record) {
  std::string out;
  append(out, type_of<T>(), &record, {.pretty = true, .sorted = true});
  return out;
}

}  // namespace json
