// A D-Bus interface as one table, from which the dispatch, the properties and the description come.
#pragma once

#include <functional>
#include <variant>
#include <vector>

#include "dovedez/bus_binding/connection.h"

namespace dovedez::bus_binding {

using Value = std::variant<bool, std::int32_t, std::uint32_t, std::string>;
using Values = std::vector<Value>;

struct Argument {
  std::string_view name;  // may be empty
  std::string_view type;
};

struct Method {
  const char* name;
  std::vector<Argument> in, out;
  // Gets the arguments, of the types above, up to the first that is no Value.
  std::function<Task<Result<Values>>(const Values&)> run;
  std::string_view documentation;
};

struct Signal {
  const char* name;
  Argument argument;
  std::string_view documentation;
};

struct Property {
  const char* name;
  const char* type;
  std::function<Task<Result<Value>>()> get;
  std::function<Task<Result<>>(const Value&)> set;  // none: read only. A write is announced behind it.
  std::string_view documentation;
};

// Asked before every method and every write, with the caller's unique name, if it has one.
using Guard = std::function<Task<Result<>>(const char* sender, const char* member)>;

struct Interface {
  const char *name, *path;
  std::vector<Method> methods;
  std::vector<Signal> signals;
  std::vector<Property> properties;
  Guard guard;  // where there is one, calls and reads also take turns: none sees another half done
};

// For members that have their answer at once.
template <class T>
Task<Result<T>> at_once(Result<T> result) {
  co_return result;
}

// The description of an object with this interface and the standard ones.
std::string introspect(const Interface& interface);

}  // namespace dovedez::bus_binding
