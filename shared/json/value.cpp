#include "json/value.h"

#include <algorithm>

namespace json {

namespace {

constexpr auto key_of = [](const Object::Member& m) -> std::string_view { return m.first; };

}  // namespace

Object::Object(std::initializer_list<Member> members) : Object(from_members(std::vector<Member>(members))) {}

Object Object::from_members(std::vector<Member> members) {
  std::ranges::stable_sort(members, {}, key_of);
  Object object;
  object.members_.reserve(members.size());
  for (Member& m : members) {
    if (!object.members_.empty() && object.members_.back().first == m.first) {
      object.members_.back().second = std::move(m.second);
    } else {
      object.members_.push_back(std::move(m));
    }
  }
  return object;
}

const Value* Object::find(std::string_view key) const {
  const auto at = std::ranges::lower_bound(members_, key, {}, key_of);
  return at != members_.end() && at->first == key ? &at->second : nullptr;
}

Value* Object::find(std::string_view key) { return const_cast<Value*>(std::as_const(*this).find(key)); }

Value& Object::operator[](std::string_view key) {
  const auto at = std::ranges::lower_bound(members_, key, {}, key_of);
  if (at != members_.end() && at->first == key) return at->second;
  return members_.emplace(at, key, Value())->second;
}

void Object::set(std::string key, Value value) { (*this)[key] = std::move(value); }

bool Object::erase(std::string_view key) {
  const auto at = std::ranges::lower_bound(members_, key, {}, key_of);
  if (at == members_.end() || at->first != key) return false;
  members_.erase(at);
  return true;
}

bool Object::operator==(const Object& other) const { return members_ == other.members_; }

std::optional<std::uint64_t> Value::u64() const {
  const auto* n = std::get_if<std::uint64_t>(&data_);
  return n ? std::optional(*n) : std::nullopt;
}

std::optional<std::int64_t> Value::i64() const {
  if (const auto* n = std::get_if<std::int64_t>(&data_)) return *n;
  const auto n = u64();
  if (!n || *n > INT64_MAX) return std::nullopt;
  return static_cast<std::int64_t>(*n);
}

std::optional<double> Value::number() const {
  if (const auto* n = std::get_if<double>(&data_)) return *n;
  if (const auto* n = std::get_if<std::uint64_t>(&data_)) return static_cast<double>(*n);
  if (const auto* n = std::get_if<std::int64_t>(&data_)) return static_cast<double>(*n);
  return std::nullopt;
}

}  // namespace json
