// Properties, parameters and event data as SPA PODs. Free of state; nothing here allocates.
#pragma once

#include <initializer_list>
#include <optional>
#include <spa/pod/builder.h>
#include <span>
#include <string_view>
#include <variant>

namespace analytics::spa {

// A text is borrowed, and followed by a NUL where it comes from a POD.
using Value = std::variant<std::int32_t, std::int64_t, float, bool, std::string_view>;

struct Pair {
  std::string_view key;
  Value value;
};

struct Property {
  std::string_view name, description;
  Value value;
};

// Both give null when the builder runs out of room.
spa_pod* build_property(spa_pod_builder& builder, const Property& property);
spa_pod* build_event(spa_pod_builder& builder, std::string_view name, std::string_view description,
                     std::initializer_list<Pair> data);
void append_pair(spa_pod_builder& builder, const Pair& pair);

// `enum_props` and `get_params` of a plug-in whose properties are a plain list. Both return its length.
int enum_properties(std::span<const Property> properties, std::int32_t index, spa_pod** built,
                    spa_pod_builder* builder);
int append_properties(std::span<const Property> properties, spa_pod_builder* builder);

// The pairs of a Struct that comes from outside, and must outlive the walk.
class ParamWalk {
 public:
  // Nothing unless the POD is a well-formed Struct.
  static std::optional<ParamWalk> of(const spa_pod* pod);

  // The next pair whose value has one of these types. Any other value is taken for the next key, so unless it is a
  // text it ends the walk.
  template <class... Accepted>
  std::optional<Pair> next() {
    return next([](const Value& value) { return (std::holds_alternative<Accepted>(value) || ...); });
  }

 private:
  explicit ParamWalk(std::span<const std::byte> fields) : rest_(fields) {}
  std::optional<Pair> next(bool (*accepts)(const Value&));
  std::optional<Value> next_field();

  std::span<const std::byte> rest_;
};

}  // namespace analytics::spa
