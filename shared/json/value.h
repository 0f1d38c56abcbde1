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

// 16 bytes: the small ones stand in the value itself, the others behind a pointer; empty ones need no memory at all.
class Value {
 public:
  enum class Kind : std::uint8_t { null, boolean, u64, i64, f64, string, array, object };

  Value() = default;  // null
  Value(std::nullptr_t) {}
  Value(std::same_as<bool> auto b) : kind_(Kind::boolean) { boolean_ = b; }
  // Numbers that are not negative are held unsigned, so that equal numbers compare equal.
  template <std::integral N>
  requires(!std::same_as<N, bool>) Value(N n)
      : kind_(n < 0 ? Kind::i64 : Kind::u64), u64_(static_cast<std::uint64_t>(n)) {}
  Value(double d) : kind_(Kind::f64), f64_(d) {}
  Value(std::string s);
  Value(std::string_view s);
  Value(const char* s) : Value(std::string_view(s)) {}
  Value(Array a);
  Value(Object o);
  template <class T>
  Value(const std::optional<T>& o) {
    if (o) *this = Value(*o);
  }

  Value(const Value& other);
  Value(Value&& other) noexcept : kind_(std::exchange(other.kind_, Kind::null)), u64_(other.u64_) {}
  Value& operator=(Value other) noexcept {
    std::swap(kind_, other.kind_);
    std::swap(u64_, other.u64_);
    return *this;
  }
  ~Value() {
    if (kind_ >= Kind::string) destroy();
  }

  Kind kind() const { return kind_; }
  bool is_null() const { return kind_ == Kind::null; }
  // Null pointers where the value is of another kind.
  const bool* boolean() const { return kind_ == Kind::boolean ? &boolean_ : nullptr; }
  const std::string* string() const;
  const Array* array() const;
  const Object* object() const;
  std::string* string();
  Array* array();
  Object* object();
  // Empty where the value is no integer (1.0 is none) or does not fit.
  std::optional<std::uint64_t> u64() const;
  std::optional<std::int64_t> i64() const;
  std::optional<double> number() const;

  // The member of an object; null pointer when this is no object or has no such member.
  const Value* find(std::string_view key) const {
    const Object* o = object();
    return o ? o->find(key) : nullptr;
  }

  bool operator==(const Value&) const;

 private:
  void destroy();

  Kind kind_ = Kind::null;
  union {
    std::uint64_t u64_ = 0;
    std::int64_t i64_;
    double f64_;
    bool boolean_;
    std::string* string_;  // null pointer: empty
    Array* array_;
    Object* object_;
  };
};

}  // namespace json
