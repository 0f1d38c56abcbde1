// jansson's values as handles, and reading that checks type and range. Every reader takes a null pointer as absent.
#pragma once

#include <concepts>
#include <expected>
#include <jansson.h>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/owned.h"

namespace jansson_support {

inline void release(json_t* value) { json_decref(value); }

// One reference.
using Json = base::Owned<json_t, release>;

// A further reference to a value that somebody else holds.
inline Json share(json_t* value) { return Json(json_incref(value)); }

// The error's text quotes the input near the fault: it is not for a log where that may be a secret.
std::expected<Json, json_error_t> parse(std::string_view text, std::size_t flags = 0);
std::expected<Json, json_error_t> parse_file(const std::string& path, std::size_t flags = 0);

// Empty for a value that can't be written.
std::string dump(const json_t* value, std::size_t flags = 0);

// Nothing for a value of another type, or a whole number that T can't hold. T is bool, an integer, double (which takes
// whole numbers too), std::string, or std::string_view, which lives as long as the value.
template <class T>
std::optional<T> read(const json_t* value) {
  if constexpr (std::same_as<T, bool>) {
    if (json_is_boolean(value)) return json_is_true(value);
  } else if constexpr (std::integral<T>) {
    if (json_is_integer(value) && std::in_range<T>(json_integer_value(value))) return T(json_integer_value(value));
  } else if constexpr (std::same_as<T, double>) {
    if (json_is_number(value)) return json_number_value(value);
  } else {
    if (json_is_string(value)) return T(json_string_value(value), json_string_length(value));
  }
  return std::nullopt;
}

template <class T>
std::optional<T> member(const json_t* object, const char* key) {
  return read<T>(json_object_get(object, key));
}

// What `read` reads, as a new value. A text that is no UTF-8 gives none.
template <class T>
Json make(const T& value) {
  if constexpr (std::same_as<T, bool>) {
    return Json(json_boolean(value));
  } else if constexpr (std::integral<T>) {
    return Json(json_integer(value));
  } else if constexpr (std::floating_point<T>) {
    return Json(json_real(value));
  } else {
    const std::string_view text = value;
    return Json(json_stringn(text.empty() ? "" : text.data(), text.size()));
  }
}
inline Json make(Json value) { return value; }

// Members stay in the order in which they were set. False, and nothing changed, where `make` gives none.
template <class T>
bool set(const Json& object, const char* key, T&& value) {
  return json_object_set_new(object.get(), key, make(std::forward<T>(value)).release()) == 0;
}
template <class T>
bool append(const Json& array, T&& value) {
  return json_array_append_new(array.get(), make(std::forward<T>(value)).release()) == 0;
}

// object("Port", 5000, "Clock", object("Type", "system"))
inline Json object() { return Json(json_object()); }
template <class... KeysAndValues>
Json object(KeysAndValues&&... members) {
  Json result = object();
  const auto add = [&](const auto& self, const char* key, auto&& value, auto&&... rest) -> void {
    set(result, key, std::forward<decltype(value)>(value));
    if constexpr (sizeof...(rest) > 0) self(self, std::forward<decltype(rest)>(rest)...);
  };
  add(add, std::forward<KeysAndValues>(members)...);
  return result;
}

template <class... T>
Json array(T&&... values) {
  Json result(json_array());
  (append(result, std::forward<T>(values)), ...);
  return result;
}

}  // namespace jansson_support
