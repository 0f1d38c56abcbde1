// Which D-Bus type a C++ value travels as.
//
//   bool b, std::uint8_t y, the other integers n q i u x t, double d, std::string and const char* s, ObjectPath o,
//   base::FileDescriptor h (sent as a copy), Variant v, std::vector a, std::map a{}, std::tuple ()
#pragma once

#include <cstdint>
#include <gio/gunixfdlist.h>
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "base/file_descriptor.h"
#include "glib_support/handles.h"

namespace glib_support {

struct ObjectPath {
  std::string text;  // a valid one
};

struct Packing {
  Object<GUnixFDList> descriptors;
};
struct Unpacking {
  GUnixFDList* descriptors = nullptr;
  bool whole = true;
};

// `pack` gives a floating value; `unpack` takes one of its `type`.
template <class T>
struct BusValue;

template <class T, char code, auto make, auto get>
struct BusNumber {
  static std::string type() { return {code}; }
  static GVariant* pack(Packing&, T value) { return make(value); }
  static T unpack(Unpacking&, GVariant* value) { return get(value); }
};
// clang-format off
template <> struct BusValue<bool> : BusNumber<bool, 'b', g_variant_new_boolean, g_variant_get_boolean> {};
template <> struct BusValue<std::uint8_t> : BusNumber<std::uint8_t, 'y', g_variant_new_byte, g_variant_get_byte> {};
template <> struct BusValue<std::int16_t> : BusNumber<std::int16_t, 'n', g_variant_new_int16, g_variant_get_int16> {};
template <> struct BusValue<std::uint16_t> : BusNumber<std::uint16_t, 'q', g_variant_new_uint16, g_variant_get_uint16> {};
template <> struct BusValue<std::int32_t> : BusNumber<std::int32_t, 'i', g_variant_new_int32, g_variant_get_int32> {};
template <> struct BusValue<std::uint32_t> : BusNumber<std::uint32_t, 'u', g_variant_new_uint32, g_variant_get_uint32> {};
template <> struct BusValue<std::int64_t> : BusNumber<std::int64_t, 'x', g_variant_new_int64, g_variant_get_int64> {};
template <> struct BusValue<std::uint64_t> : BusNumber<std::uint64_t, 't', g_variant_new_uint64, g_variant_get_uint64> {};
template <> struct BusValue<double> : BusNumber<double, 'd', g_variant_new_double, g_variant_get_double> {};
// clang-format on

template <>
struct BusValue<std::string> {
  static std::string type() { return "s"; }
  // The bus takes UTF-8 only: U+FFFD stands for any other byte.
  static GVariant* pack(Packing&, const std::string& text) {
    return g_variant_new_take_string(g_utf8_make_valid(text.data(), text.size()));
  }
  static std::string unpack(Unpacking&, GVariant* value) { return g_variant_get_string(value, nullptr); }
};
template <>
struct BusValue<const char*> : BusValue<std::string> {};
template <std::size_t size>
struct BusValue<char[size]> : BusValue<std::string> {};

template <>
struct BusValue<ObjectPath> {
  static std::string type() { return "o"; }
  static GVariant* pack(Packing&, const ObjectPath& path) { return g_variant_new_object_path(path.text.c_str()); }
  static ObjectPath unpack(Unpacking&, GVariant* value) { return {g_variant_get_string(value, nullptr)}; }
};

template <>
struct BusValue<base::FileDescriptor> {
  static std::string type() { return "h"; }
  // One that can't be copied goes as -1, which the peer refuses.
  static GVariant* pack(Packing& packing, const base::FileDescriptor& file) {
    if (!packing.descriptors) packing.descriptors.reset(g_unix_fd_list_new());
    return g_variant_new_handle(file ? g_unix_fd_list_append(packing.descriptors.get(), file.get(), nullptr) : -1);
  }
  static base::FileDescriptor unpack(Unpacking& unpacking, GVariant* value) {
    const int index = g_variant_get_handle(value);
    const bool there = unpacking.descriptors && index >= 0 && index < g_unix_fd_list_get_length(unpacking.descriptors);
    base::FileDescriptor file(there ? g_unix_fd_list_get(unpacking.descriptors, index, nullptr) : -1);
    if (!file) unpacking.whole = false;
    return file;
  }
};

template <>
struct BusValue<Variant> {
  static std::string type() { return "v"; }
  static GVariant* pack(Packing&, const Variant& value) { return g_variant_new_variant(value.get()); }
  static Variant unpack(Unpacking&, GVariant* value) { return Variant(g_variant_get_variant(value)); }
};

template <class T>
T unpack_child(Unpacking& unpacking, GVariant* container, std::size_t index) {
  const Variant child(g_variant_get_child_value(container, index));
  return BusValue<T>::unpack(unpacking, child.get());
}

template <class T>
struct BusValue<std::vector<T>> {
  static std::string type() { return 'a' + BusValue<T>::type(); }
  static GVariant* pack(Packing& packing, const std::vector<T>& values) {
    std::vector<GVariant*> children;
    for (const T& value : values) children.push_back(BusValue<T>::pack(packing, value));
    return g_variant_new_array(G_VARIANT_TYPE(type().c_str() + 1), children.data(), children.size());
  }
  static std::vector<T> unpack(Unpacking& unpacking, GVariant* array) {
    std::vector<T> values;
    for (std::size_t i = 0; i < g_variant_n_children(array); ++i)
      values.push_back(unpack_child<T>(unpacking, array, i));
    return values;
  }
};

template <class Key, class T>
struct BusValue<std::map<Key, T>> {
  static std::string type() { return std::string("a{") + BusValue<Key>::type() + BusValue<T>::type() + '}'; }
  static GVariant* pack(Packing& packing, const std::map<Key, T>& values) {
    std::vector<GVariant*> entries;
    for (const auto& [key, value] : values)
      entries.push_back(g_variant_new_dict_entry(BusValue<Key>::pack(packing, key), BusValue<T>::pack(packing, value)));
    return g_variant_new_array(G_VARIANT_TYPE(type().c_str() + 1), entries.data(), entries.size());
  }
  static std::map<Key, T> unpack(Unpacking& unpacking, GVariant* array) {
    std::map<Key, T> values;
    for (std::size_t i = 0; i < g_variant_n_children(array); ++i) {
      const Variant entry(g_variant_get_child_value(array, i));
      values.emplace(unpack_child<Key>(unpacking, entry.get(), 0), unpack_child<T>(unpacking, entry.get(), 1));
    }
    return values;
  }
};

template <class... T>
struct BusValue<std::tuple<T...>> {
  static std::string type() { return (std::string("(") + ... + BusValue<T>::type()) + ')'; }
  static GVariant* pack_all([[maybe_unused]] Packing& packing, const T&... values) {
    GVariant* children[] = {BusValue<T>::pack(packing, values)..., nullptr};
    return g_variant_new_tuple(children, sizeof...(T));
  }
  static GVariant* pack(Packing& packing, const std::tuple<T...>& values) {
    return std::apply([&](const T&... all) { return pack_all(packing, all...); }, values);
  }
  static std::tuple<T...> unpack(Unpacking& unpacking, GVariant* tuple) {
    return [&]<std::size_t... index>(std::index_sequence<index...>) {
      return std::tuple<T...>(unpack_child<T>(unpacking, tuple, index)...);
    }
    (std::index_sequence_for<T...>());
  }
};

}  // namespace glib_support
