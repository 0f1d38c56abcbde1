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
//   member(key, &T::m)                       required; a std::optional may be missing or null, and is written as null
//   member(key, &T::m, defaulted)            may be missing: the member keeps what a fresh T holds; null is an error
//   member(key, &T::m, omitted)              a std::optional that is left out when absent instead of written as null
//   member(key, &T::m, mandatory)            a std::optional whose key must be there; null means absent
//   flattened(&T::m)                         a record or a json::Object whose members stand beside the others
//   names("Order", "Linear", "Shuffle")      an enum class counted from 0, as a string
//   choice<T>(name, tagging, variants...)    T is or derives from a std::variant, one name per alternative in order;
//                                            tagging: external, internal("type"), adjacent("kind", "data"), untagged.
//                                            An empty struct without a description is a variant without content.
//   wrapped(&T::m)                           T travels as its only member does (identifiers); also as a map's key
//   text<T>(expectation, parse, print)       a string with a form of its own; also as a map's key.
//                                            parse: std::expected<T, std::string>(std::string_view), print: std::string(const T&)
//   through<T, Wire>(from, to)               T travels as the record Wire does (checks, random defaults, odd shapes).
//                                            from: std::expected<T, std::string>(Wire&&), to: Wire(const T&)
// Known by themselves: bool, integers, float, double, std::string, std::optional, std::vector, std::set,
// std::unordered_set, std::map and std::unordered_map with text keys, std::unique_ptr, std::shared_ptr<const T>,
// json::Value, json::Object, json::Array.
//
// All functions are free of state: any thread may call them.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "json/error.h"
#include "json/record.h"
#include "json/value.h"

namespace json {

// The text must hold one JSON value and nothing behind it but white space.
template <class T>
std::expected<T, Error> read(std::string_view text);
// From a value tree: the same rules and texts, no positions.
template <class T>
std::expected<T, Error> read(const Value& value);

// Members in the order of the description; a Value's in the order of its keys.
template <class T>
std::string compact(const T& record);
template <class T>
std::string pretty(const T& record);  // two spaces a level
template <class T>
void append_compact(std::string& out, const T& record);

// The record as a value tree, and its compact and pretty text with every object's keys sorted.
template <class T>
Value value(const T& record);
template <class T>
std::string sorted_compact(const T& record);
template <class T>
std::string sorted_pretty(const T& record);

}  // namespace json
