// A test on one part of a date: its day of the week, its month, the date itself. Plain values.
#pragma once

#include <expected>
#include <fmt/format.h>
#include <set>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "json/json.h"

namespace cuecaster::model {

template <class T>
struct Bounds {
  T first{}, last{};  // both included

  // An array of exactly two.
  static std::expected<Bounds, std::string> from_wire(std::vector<T>&& pair) {
    if (pair.size() == 2) return Bounds{std::move(pair[0]), std::move(pair[1])};
    return std::unexpected(fmt::format("invalid length {}, expected an array of length 2", pair.size()));
  }
  static std::vector<T> to_wire(const Bounds& bounds) { return {bounds.first, bounds.last}; }
};
template <class T>
constexpr auto describe(json::As<Bounds<T>>) {
  return json::through<Bounds<T>, std::vector<T>>(Bounds<T>::from_wire, Bounds<T>::to_wire);
}

template <class T>
struct InInterval {
  Bounds<T> bounds;

  bool operator()(const T& value) const { return bounds.first <= value && value <= bounds.last; }
};
template <class T>
constexpr auto describe(json::As<InInterval<T>>) {
  return json::wrapped(&InInterval<T>::bounds);
}

// With first > last it runs over the end: Friday to Monday, November to February.
template <class T>
struct InWrappingInterval {
  Bounds<T> bounds;

  bool operator()(const T& value) const {
    const bool after = bounds.first <= value, before = value <= bounds.last;
    return bounds.first <= bounds.last ? after && before : after || before;
  }
};
template <class T>
constexpr auto describe(json::As<InWrappingInterval<T>>) {
  return json::wrapped(&InWrappingInterval<T>::bounds);
}

template <class T>
struct Equals {
  T value{};

  bool operator()(const T& other) const { return other == value; }
};
template <class T>
constexpr auto describe(json::As<Equals<T>>) {
  return json::wrapped(&Equals<T>::value);
}

template <class T>
struct InSet {
  std::set<T> values;

  bool operator()(const T& value) const { return values.contains(value); }
};
template <class T>
constexpr auto describe(json::As<InSet<T>>) {
  return json::wrapped(&InSet<T>::values);
}

template <class T>
struct DateTest : std::variant<InInterval<T>, InWrappingInterval<T>, Equals<T>, InSet<T>> {
  using DateTest::variant::variant;
};
template <class T>
constexpr auto describe(json::As<DateTest<T>>) {
  return json::choice<DateTest<T>>("DateTest", json::external, "inInterval", "inWrappingInterval", "equals", "inSet");
}

template <class T>
bool evaluate_date_test(const DateTest<T>& test, const T& value) {
  return std::visit([&](const auto& form) { return form(value); }, test);
}

}  // namespace cuecaster::model
