#include "analytics/spa/pods.h"

#include <cstring>
#include <spa/param/param.h>
#include <spa/param/props.h>
#include <utility>

namespace analytics::spa {

namespace {

struct Append {
  spa_pod_builder& builder;

  void operator()(std::int32_t value) const { spa_pod_builder_int(&builder, value); }
  void operator()(std::int64_t value) const { spa_pod_builder_long(&builder, value); }
  void operator()(float value) const { spa_pod_builder_float(&builder, value); }
  void operator()(bool value) const { spa_pod_builder_bool(&builder, value); }
  void operator()(std::string_view text) const {
    spa_pod_builder_string_len(&builder, text.data(), static_cast<std::uint32_t>(text.size()));
  }
};

spa_pod* build_info(spa_pod_builder& builder, std::string_view name, std::string_view description, auto append_value) {
  const Append append{builder};
  spa_pod_frame object;
  spa_pod_builder_push_object(&builder, &object, SPA_TYPE_OBJECT_PropInfo, SPA_PARAM_PropInfo);
  spa_pod_builder_prop(&builder, SPA_PROP_INFO_name, 0);
  append(name);
  spa_pod_builder_prop(&builder, SPA_PROP_INFO_description, 0);
  append(description);
  spa_pod_builder_prop(&builder, SPA_PROP_INFO_type, 0);
  append_value();
  spa_pod_builder_prop(&builder, SPA_PROP_INFO_params, 0);
  append(true);
  return static_cast<spa_pod*>(spa_pod_builder_pop(&builder, &object));
}

template <class Stored, class As = Stored>
std::optional<Value> read_number(std::span<const std::byte> body) {
  Stored stored;
  if (body.size() < sizeof stored) return {};
  std::memcpy(&stored, body.data(), sizeof stored);
  return static_cast<As>(stored);
}

}  // namespace

spa_pod* build_property(spa_pod_builder& builder, const Property& property) {
  return build_info(builder, property.name, property.description, [&] { std::visit(Append{builder}, property.value); });
}

spa_pod* build_event(spa_pod_builder& builder, std::string_view name, std::string_view description,
                     std::initializer_list<Pair> data) {
  return build_info(builder, name, description, [&] {
    spa_pod_frame items;
    spa_pod_builder_push_struct(&builder, &items);
    for (const Pair& pair : data) append_pair(builder, pair);
    spa_pod_builder_pop(&builder, &items);
  });
}

void append_pair(spa_pod_builder& builder, const Pair& pair) {
  Append{builder}(pair.key);
  std::visit(Append{builder}, pair.value);
}

int enum_properties(std::span<const Property> properties, std::int32_t index, spa_pod** built,
                    spa_pod_builder* builder) {
  if (builder && index >= 0 && index < std::ssize(properties)) *built = build_property(*builder, properties[index]);
  return static_cast<int>(properties.size());
}

int append_properties(std::span<const Property> properties, spa_pod_builder* builder) {
  if (builder)
    for (const Property& property : properties) append_pair(*builder, {property.name, property.value});
  return static_cast<int>(properties.size());
}

std::optional<ParamWalk> ParamWalk::of(const spa_pod* pod) {
  if (!pod || reinterpret_cast<std::uintptr_t>(pod) % 4 != 0) return {};
  if (pod->type != SPA_TYPE_Struct || pod->size % 8 != 0 || pod->size > UINT32_MAX - sizeof *pod) return {};
  return ParamWalk({reinterpret_cast<const std::byte*>(pod + 1), pod->size});
}

std::optional<Pair> ParamWalk::next(bool (*accepts)(const Value&)) {
  for (std::optional<Value> key = next_field(); key && std::holds_alternative<std::string_view>(*key);) {
    const std::optional<Value> value = next_field();
    if (value && accepts(*value)) return Pair{std::get<std::string_view>(*key), *value};
    key = value;
  }
  rest_ = {};
  return {};
}

// Nothing at the end, and for a field that is cut or of a type that no plug-in takes.
std::optional<Value> ParamWalk::next_field() {
  spa_pod header;
  if (rest_.size() < sizeof header) return {};
  std::memcpy(&header, rest_.data(), sizeof header);
  const std::size_t whole = sizeof header + (std::size_t{header.size} + 7) / 8 * 8;
  if (whole > rest_.size()) return {};
  const auto body = std::exchange(rest_, rest_.subspan(whole)).subspan(sizeof header, header.size);
  switch (header.type) {
    case SPA_TYPE_Int:
      return read_number<std::int32_t>(body);
    case SPA_TYPE_Long:
      return read_number<std::int64_t>(body);
    case SPA_TYPE_Float:
      return read_number<float>(body);
    case SPA_TYPE_Bool:
      return read_number<std::int32_t, bool>(body);
    case SPA_TYPE_String:
      if (body.empty() || body.back() != std::byte{0}) return {};
      return std::string_view(reinterpret_cast<const char*>(body.data()));
    default:
      return {};
  }
}

}  // namespace analytics::spa
