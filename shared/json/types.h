// Makes the table of a type (type.h) from its description, or from what it is: numbers, texts, containers.
// Nobody but record.h and json.h needs to know this header.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "json/raw.h"
#include "json/type.h"
#include "json/value.h"

namespace json {

// Names the type in `describe(json::As<T>)` without needing an object of it.
template <class T>
struct As {};

template <class T>
Type make_type();

// For descriptions, which are read under `with_tables_locked`. Tables name each other, and themselves: the one that is
// returned may still be in the making.
template <class T>
[[gnu::cold, gnu::noinline]] const Type* table_of() {
  static constinit Type table;
  static constinit bool is_begun = false;
  if (!std::exchange(is_begun, true)) table = make_type<T>();
  return &table;
}

// One table per type, made at its first use with all that it names: a record that a program never uses costs it
// nothing.
template <class T>
const Type& type_of() {
  static const Type& table = with_tables_locked(table_of<T>);
  return table;
}

template <std::size_t N>
struct RecordDescription {
  Type::Shape shape;
  std::string_view kind;
  std::string_view name;
  Unknown unknown;
  std::array<Field, N> fields;
};

struct UnitDescription {};

template <std::size_t N>
struct NamesDescription {
  std::string_view name;
  std::array<std::string_view, N> names;
};

template <std::size_t N>
struct ChoiceDescription {
  std::string_view name;
  Tagging tagging;
  std::array<std::string_view, N> names;
};

struct WrappedDescription {
  const Type* inner;
  std::uint32_t offset;
};

template <class T>
using ParseText = std::expected<T, std::string> (*)(std::string_view);
template <class T>
using PrintText = std::string (*)(const T&);
template <class T>
struct TextDescription {
  std::string_view expectation;
  ParseText<T> parse;
  PrintText<T> print;
};

template <class T, class Wire>
using FromWire = std::expected<T, std::string> (*)(Wire&&);
template <class T, class Wire>
using ToWire = Wire (*)(const T&);
template <class T, class Wire>
struct ThroughDescription {
  FromWire<T, Wire> from;
  ToWire<T, Wire> to;
};

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class... A>
std::variant<A...> as_variant(const std::variant<A...>&);  // also for what derives from one
template <class T>
using VariantOf = decltype(as_variant(std::declval<const T&>()));
template <class T>
inline constexpr std::size_t alternative_count = std::variant_size_v<VariantOf<T>>;

namespace types {

template <class T>
T& object(void* o) {
  return *static_cast<T*>(o);
}
template <class T>
const T& object(const void* o) {
  return *static_cast<const T*>(o);
}

// Asks for memory that will be needed soon. Nodes lie scattered, and waiting for them would cost more than the work.
inline void prefetch(const void* at, std::size_t size) {
  constexpr std::size_t line = 64;
  for (std::size_t i = 0; i < size; i += line) __builtin_prefetch(static_cast<const char*>(at) + i);
}

template <class T>
consteval Type::Shape number_shape() {
  using S = Type::Shape;
  if (std::same_as<T, bool>) return S::boolean;
  if (std::same_as<T, Index>) return S::usize;
  if (std::same_as<T, float>) return S::f32;
  if (std::floating_point<T>) return S::f64;
  constexpr S is_signed[] = {S::i8, S::i16, S::i32, S::i64};
  constexpr S is_unsigned[] = {S::u8, S::u16, S::u32, S::u64};
  const auto width = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
  return std::is_signed_v<T> ? is_signed[width] : is_unsigned[width];
}

template <class T>
Type optional() {
  return {.shape = Type::Shape::optional,
          .inner = table_of<typename T::value_type>(),
          .holder = {[](void* o) -> void* { return &object<T>(o).emplace(); },
                     [](const void* o) -> const void* { return object<T>(o) ? &*object<T>(o) : nullptr; },
                     [](void* o) { object<T>(o).reset(); }}};
}

// What that kind of pointer can take over; a shared one has its counts in the same piece of memory.
template <class Element, class T>
auto make_fresh(const std::unique_ptr<T>&) {
  return std::make_unique<Element>();
}
template <class Element, class T>
auto make_fresh(const std::shared_ptr<T>&) {
  return std::make_shared<Element>();
}

template <class T>
Type pointer() {
  using Element = std::remove_const_t<typename T::element_type>;
  return {.shape = Type::Shape::pointer,
          .inner = table_of<Element>(),
          .holder = {[](void* o) -> void* {
                       auto fresh = make_fresh<Element>(object<T>(o));
                       Element* at = fresh.get();
                       object<T>(o) = std::move(fresh);
                       return at;
                     },
                     [](const void* o) -> const void* { return object<T>(o).get(); },
                     [](void* o) { object<T>(o).reset(); }}};
}

template <class T>
Type list() {
  return {.shape = Type::Shape::list,
          .inner = table_of<typename T::value_type>(),
          .list = {[](void* o) -> void* { return &object<T>(o).emplace_back(); }, [](void* o) { object<T>(o).clear(); },
                   [](const void* o, std::size_t& size) -> const void* {
                     size = object<T>(o).size();
                     return object<T>(o).data();
                   },
                   sizeof(typename T::value_type)}};
}

template <class T>
Type set() {
  using Element = typename T::value_type;
  return {.shape = Type::Shape::set,
          .inner = table_of<Element>(),
          .set = {[](void* o, void* context, Fill fill) {
                    Element element{};
                    if (!fill(context, &element)) return false;
                    object<T>(o).insert(object<T>(o).end(), std::move(element));
                    return true;
                  },
                  [](void* o) { object<T>(o).clear(); },
                  [](const void* o, void* context, Take take) {
                    for (const Element& element : object<T>(o)) take(context, &element);
                  }}};
}

template <class T>
Type map() {
  using Key = typename T::key_type;
  using Mapped = typename T::mapped_type;
  return {.shape = Type::Shape::map,
          .inner = table_of<Mapped>(),
          .key = table_of<Key>(),
          .map = {[](void* o, void* context, Fill fill) -> void* {
                    Key key{};
                    if (!fill(context, &key)) return nullptr;
                    // Stored files have their keys in order.
                    return &object<T>(o).insert_or_assign(object<T>(o).end(), std::move(key), Mapped{})->second;
                  },
                  [](void* o) { object<T>(o).clear(); },
                  [](const void* o, void* context, TakePair take) {
                    const T& map = object<T>(o);
                    for (auto at = map.begin(), next = at; at != map.end(); at = next) {
                      if (++next != map.end()) prefetch(&*next, sizeof *next);
                      take(context, &at->first, &at->second);
                    }
                  }}};
}

template <class T, std::size_t N>
Type described(RecordDescription<N>& d) {
  static_assert(N <= most_fields);
  return record_type(d.shape, d.kind, d.name, d.unknown, d.fields);
}

template <class T>
Type described(const UnitDescription&) {
  return {.shape = Type::Shape::null};
}

template <class T, std::size_t N>
Type described(const NamesDescription<N>& d) {
  static_assert(std::is_enum_v<T>);
  return {.shape = Type::Shape::names, .size = sizeof(T), .name = d.name, .names = d.names};
}

// A variant without content is an empty struct that nobody described.
template <class A>
const Type* content_type() {
  if constexpr (std::is_empty_v<A> && !requires { describe(As<A>{}); }) {
    return nullptr;
  } else {
    return table_of<A>();
  }
}

template <class V, std::size_t... I>
void* emplace(V& variant, std::size_t index, std::index_sequence<I...>) {
  void* at = nullptr;
  ((I == index ? void(at = &variant.template emplace<I>()) : void()), ...);
  return at;
}

template <class T, std::size_t N>
Type described(const ChoiceDescription<N>& d) {
  using V = VariantOf<T>;
  static const auto contents = []<class... A>(std::type_identity<std::variant<A...>>) {
    return std::array<const Type*, N>{content_type<A>()...};
  }(std::type_identity<V>{});
  return {.shape = Type::Shape::choice,
          .name = d.name,
          .names = d.names,
          .contents = contents,
          .tagging = d.tagging,
          .choice = {[](void* o, std::size_t index) {
                       return emplace(static_cast<V&>(object<T>(o)), index, std::make_index_sequence<N>());
                     },
                     [](const void* o, std::size_t& index) {
                       const V& variant = object<T>(o);
                       index = variant.index();
                       return std::visit([](const auto& content) -> const void* { return &content; }, variant);
                     }}};
}

template <class T>
Type described(const WrappedDescription& d) {
  return {.shape = Type::Shape::wrapped, .offset = d.offset, .inner = d.inner};
}

template <class T>
Type described(const TextDescription<T>& d) {
  return {.shape = Type::Shape::spelled,
          .name = d.expectation,
          .spelled = {
              [](const Type& type, std::string_view text, void* o, std::string& fault) {
                auto parsed = reinterpret_cast<ParseText<T>>(type.from)(text);
                if (parsed)
                  object<T>(o) = std::move(*parsed);
                else
                  fault = std::move(parsed.error());
                return parsed.has_value();
              },
              [](const Type& type, const void* o) { return reinterpret_cast<PrintText<T>>(type.to)(object<T>(o)); }},
          .from = reinterpret_cast<void (*)()>(d.parse),
          .to = reinterpret_cast<void (*)()>(d.print)};
}

template <class T, class Wire>
Type described(const ThroughDescription<T, Wire>& d) {
  return {.shape = Type::Shape::through,
          .inner = table_of<Wire>(),
          .through = {[](const Type& type, void* context, Fill fill, void* o, std::string& fault) {
                        Wire wire{};
                        if (!fill(context, &wire)) return false;
                        auto made = reinterpret_cast<FromWire<T, Wire>>(type.from)(std::move(wire));
                        if (made)
                          object<T>(o) = std::move(*made);
                        else
                          fault = std::move(made.error());
                        return made.has_value();
                      },
                      [](const Type& type, const void* o, void* context, Take take) {
                        const Wire wire = reinterpret_cast<ToWire<T, Wire>>(type.to)(object<T>(o));
                        take(context, &wire);
                      }},
          .from = reinterpret_cast<void (*)()>(d.from),
          .to = reinterpret_cast<void (*)()>(d.to)};
}

template <class T>
inline constexpr bool is_pointer = false;
template <class T>
inline constexpr bool is_pointer<std::unique_ptr<T>> = true;
template <class T>
inline constexpr bool is_pointer<std::shared_ptr<T>> = true;

template <class T>
inline constexpr bool is_list = false;
template <class T>
inline constexpr bool is_list<std::vector<T>> = !std::same_as<T, bool>;

}  // namespace types

template <class T>
Type make_type() {
  if constexpr (requires { describe(As<T>{}); }) {
    static auto description = describe(As<T>{});
    return types::described<T>(description);
  } else if constexpr (std::is_arithmetic_v<T>) {
    return {.shape = types::number_shape<T>()};
  } else if constexpr (std::same_as<T, std::string>) {
    return {.shape = Type::Shape::text};
  } else if constexpr (std::same_as<T, Value>) {
    return {.shape = Type::Shape::value};
  } else if constexpr (std::same_as<T, Object>) {
    return {.shape = Type::Shape::object};
  } else if constexpr (std::same_as<T, Raw>) {
    return {.shape = Type::Shape::raw};
  } else if constexpr (is_optional<T>) {
    return types::optional<T>();
  } else if constexpr (types::is_pointer<T>) {
    return types::pointer<T>();
  } else if constexpr (types::is_list<T>) {
    return types::list<T>();
  } else if constexpr (requires { typename T::mapped_type; }) {
    return types::map<T>();
  } else if constexpr (requires(T t) { t.insert(t.end(), typename T::value_type{}); }) {
    return types::set<T>();
  } else {
    static_assert(sizeof(T) == 0, "this type needs a describe(json::As<T>) in its own namespace");
  }
}

}  // namespace json
