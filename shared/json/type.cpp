#include "json/type.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <numeric>
#include <string>
#include <vector>

#include "json/output.h"

namespace json {

namespace {

// What tables point to. It lives as long as the process, for they may be used until its very end.
template <class T>
T& keep(T object) {
  static auto& kept = *new std::deque<T>;
  return kept.emplace_back(std::move(object));
}

std::string_view quoted(std::string_view key) {
  std::string text;
  Output(text).put_string(key);
  text += ':';
  const std::size_t size = text.size();
  text.resize(size + Output::padding);
  return {keep(std::move(text)).data(), size};
}

// False where two members have the same key.
bool arrange(std::span<Field> fields) {
  std::vector<std::uint16_t> order(fields.size());
  std::iota(order.begin(), order.end(), std::uint16_t{0});
  const auto key = [&](std::uint16_t i) { return fields[i].key; };
  std::ranges::sort(order, {}, key);
  for (std::size_t i = 0; i < fields.size(); ++i) {
    fields[i].sorted = order[i];
    fields[order[i]].successor = order[(i + 1) % order.size()];
  }
  return std::ranges::adjacent_find(order, {}, key) == order.end();
}

std::uint64_t required(std::span<const Field> fields) {
  std::uint64_t bits = 0;
  for (std::size_t i = 0; i < fields.size(); ++i) bits |= std::uint64_t{fields[i].required} << i;
  return bits;
}

// The fields with those of flattened records in their places; false where that can't be told beforehand.
bool flatten(std::span<const Field> fields, std::vector<Field>& flat) {
  for (const Field& field : fields) {
    if (!field.part) {
      flat.push_back(field);
      continue;
    }
    const Type& part = *field.type;  // still undescribed where the part holds this record
    if (part.shape != Type::Shape::record || part.flat.list.empty()) return false;
    for (Field inner : part.flat.list) {
      inner.offset += field.offset;
      flat.push_back(inner);
    }
  }
  return flat.size() <= most_fields && arrange(flat);
}

}  // namespace

const Type& with_tables_locked(const Type* (*make)()) {
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  return *make();
}

Type record_type(Type::Shape shape, std::string_view kind, std::string_view name, Unknown unknown,
                 std::span<Field> fields) {
  bool has_parts = false;
  for (Field& field : fields) {
    if (field.part)
      has_parts = true;
    else
      field.quoted = quoted(field.key);
  }
  arrange(fields);

  Type type{.shape = shape, .unknown = unknown, .kind = kind, .name = name};
  type.fields = {fields, required(fields)};
  type.flat = type.fields;
  if (has_parts) {
    std::vector<Field> flat;
    if (!flatten(fields, flat)) flat.clear();
    const std::vector<Field>& kept = keep(std::move(flat));
    type.flat = {kept, required(kept)};
  }
  return type;
}

}  // namespace json
