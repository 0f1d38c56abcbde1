#include "json/value.h"

#include <algorithm>
#include <functional>

namespace json {

namespace {

constexpr auto key_of = [](const Object::Member& m) -> std::string_view { return m.first; };

}  // namespace

Object::Object(std::initializer_list<Member> members) : Object(from_members(std::vector<Member>(members))) {}

Object Object::from_members(std::vector<Member> members) {
  Object object;
  object.members_ = std::move(members);
  std::vector<Member>& all = object.members_;
  // Mostly they come from a text that was written in order.
  if (std::ranges::adjacent_find(all, std::ranges::greater_equal(), key_of) == all.end()) return object;

  std::ranges::stable_sort(all, {}, key_of);
  std::size_t size = 0;
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (i + 1 < all.size() && all[i].first == all[i + 1].first) continue;
    if (size != i) all[size] = std::move(all[i]);
    ++size;
  }
  all.resize(size);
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

namespace {

template <class T>
T* boxed(T&& content) {
  return content.empty() ? nullptr : new T(std::move(content));
}

template <class T>
const T* unboxed(const T* box) {
  static const T empty;
  return box ? box : &empty;
}

template <class T>
T* unboxed(T*& box) {
  if (!box) box = new T();
  return box;
}

}  // namespace

Value::Value(std::string s) : kind_(Kind::string), string_(boxed(std::move(s))) {}
Value::Value(std::string_view s) : kind_(Kind::string), string_(s.empty() ? nullptr : new std::string(s)) {}
Value::Value(Array a) : kind_(Kind::array), array_(boxed(std::move(a))) {}
Value::Value(Object o) : kind_(Kind::object), object_(boxed(std::move(o))) {}

Value::Value(const Value& other) : kind_(other.kind_), u64_(other.u64_) {
  if (kind_ == Kind::string && string_) string_ = new std::string(*string_);
  if (kind_ == Kind::array && array_) array_ = new Array(*array_);
  if (kind_ == Kind::object && object_) object_ = new Object(*object_);
}

void Value::destroy() {
  if (kind_ == Kind::string) delete string_;
  if (kind_ == Kind::array) delete array_;
  if (kind_ == Kind::object) delete object_;
}

const std::string* Value::string() const {
  return kind_ == Kind::string ? unboxed<std::string>(std::as_const(string_)) : nullptr;
}
const Array* Value::array() const { return kind_ == Kind::array ? unboxed<Array>(std::as_const(array_)) : nullptr; }
const Object* Value::object() const {
  return kind_ == Kind::object ? unboxed<Object>(std::as_const(object_)) : nullptr;
}
std::string* Value::string() { return kind_ == Kind::string ? unboxed(string_) : nullptr; }
Array* Value::array() { return kind_ == Kind::array ? unboxed(array_) : nullptr; }
Object* Value::object() { return kind_ == Kind::object ? unboxed(object_) : nullptr; }

std::optional<std::uint64_t> Value::u64() const { return kind_ == Kind::u64 ? std::optional(u64_) : std::nullopt; }

std::optional<std::int64_t> Value::i64() const {
  if (kind_ == Kind::i64 || (kind_ == Kind::u64 && u64_ <= INT64_MAX)) return i64_;
  return std::nullopt;
}

std::optional<double> Value::number() const {
  switch (kind_) {
    case Kind::u64:
      return static_cast<double>(u64_);
    case Kind::i64:
      return static_cast<double>(i64_);
    case Kind::f64:
      return f64_;
    default:
      return std::nullopt;
  }
}

bool Value::operator==(const Value& other) const {
  if (kind_ != other.kind_) return false;
  switch (kind_) {
    case Kind::null:
      return true;
    case Kind::boolean:
      return boolean_ == other.boolean_;
    case Kind::u64:
    case Kind::i64:
      return u64_ == other.u64_;
    case Kind::f64:
      return f64_ == other.f64_;
    case Kind::string:
      return *string() == *other.string();
    case Kind::array:
      return *array() == *other.array();
    case Kind::object:
      return *object() == *other.object();
  }
  return false;
}

}  // namespace json
