// A JSON value that can be changed: what the services hold when a value has no record of its own,
// and what they patch, merge and look up by pointer. Objects keep their members sorted by key in
// ascending byte order; a key occurs once. A plain value type: copies are deep, no thread owns it.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace json {

class Value;
using Array = std::vector<Value>;

class Object {
 public:
  using Member = std::pair<std::string, Value>;

  Object() = default;
  // Members may come in any order; of one key the last stands.
  Object(std::initializer_list<Member> members);
  static Object from_members(std::vector<Member> members);

  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  bool contains(std::string_view key) const { return find(key) != nullptr; }
  Value& operator[](std::string_view key);  // inserts null where the key is missing
  void set(std::string key, Value value);
  bool erase(std::string_view key);

  bool empty() const { return members_.empty(); }
  std::size_t size() const { return members_.size(); }
  auto begin() const { return members_.begin(); }
  auto end() const { return members_.end(); }
  auto begin() { return members_.begin(); }  // values may be changed, keys may not
  auto end() { return members_.end(); }

  bool operator==(const Object&) const;

 private:
  std::vector<Member> members_;
};

class Value {
 public:
  Value() = default;  // null
  Value(std::nullptr_t) {}
  Value(std::same_as<bool> auto b) : data_(b) {}
  Value(std::unsigned_integral auto n) requires(!std::same_as<decltype(n), bool>) : data_(std::uint64_t{n}) {}
  // Numbers that are not negative are held unsigned, so that equal numbers compare equal.
  Value(std::signed_integral auto n) {
    if (n < 0)
      data_ = std::int64_t{n};
    else
      data_ = static_cast<std::uint64_t>(n);
  }
  Value(double d) : data_(d) {}
  Value(std::string s) : data_(std::move(s)) {}
  Value(std::string_view s) : data_(std::string(s)) {}
  Value(const char* s) : data_(std::string(s)) {}
  Value(Array a) : data_(std::move(a)) {}
  Value(Object o) : data_(std::move(o)) {}
  template <class T>
  Value(const std::optional<T>& o) {
    if (o) *this = Value(*o);
  }

  bool is_null() const { return std::holds_alternative<std::monostate>(data_); }
  // Null pointers where the value is of another kind.
  const bool* boolean() const { return std::get_if<bool>(&data_); }
  const std::string* string() const { return std::get_if<std::string>(&data_); }
  const Array* array() const { return std::get_if<Array>(&data_); }
  const Object* object() const { return std::get_if<Object>(&data_); }
  std::string* string() { return std::get_if<std::string>(&data_); }
  Array* array() { return std::get_if<Array>(&data_); }
  Object* object() { return std::get_if<Object>(&data_); }
  // Empty where the value is no integer (1.0 is none) or does not fit.
  std::optional<std::uint64_t> u64() const;
  std::optional<std::int64_t> i64() const;
  std::optional<double> number() const;

  // The member of an object; null pointer when this is no object or has no such member.
  const Value* find(std::string_view key) const {
    const Object* o = object();
    return o ? o->find(key) : nullptr;
  }

  bool operator==(const Value&) const = default;

  using Data = std::variant<std::monostate, bool, std::uint64_t, std::int64_t, double, std::string, Array, Object>;
  const Data& data() const { return data_; }

 private:
  Data data_;
};

}  // namespace json
