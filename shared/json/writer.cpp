#include "json/writer.h"

#include <algorithm>
#include <charconv>
#include <concepts>
#include <cstring>
#include <utility>

#include "json/number.h"
#include "json/read.h"
#include "json/types.h"
#include "json/wording.h"

namespace json {

namespace {

template <class N>
N load(const void* o) {
  return *static_cast<const N*>(o);
}

std::string_view variant_name(const Type& type, const void* o) {
  std::size_t index = 0;
  std::memcpy(&index, o, type.size);
  return type.names[index];
}

}  // namespace

std::string key_text(const Type& type, const void* o) {
  switch (type.shape) {
    case Type::Shape::text:
      return load<std::string>(o);
    case Type::Shape::wrapped:
      return key_text(*type.inner, static_cast<const char*>(o) + type.offset);
    case Type::Shape::spelled:
      return type.spelled.print(type, o);
    case Type::Shape::names:
      return std::string(variant_name(type, o));
    default:
      used_unfinished();
  }
}

void append(std::string& out, const Type& type, const void* object, Format format) {
  Writer(out, format).write(type, object);
}

void Writer::new_line() {
  if (!format_.pretty) return;
  out_.put('\n');
  out_.fill(2 * level_, ' ');
}

void Writer::element() {
  if (!std::exchange(first_, false)) out_.put(',');
  new_line();
}

void Writer::key(std::string_view key) {
  if (!std::exchange(first_, false)) out_.put(',');
  if (unsorted_) {
    pieces_.push_back({keys_.size(), key.size(), out_.size()});
    keys_ += key;
  }
  new_line();
  out_.put_string(key);
  out_.put(format_.pretty ? ": " : ":");
}

void Writer::key(const Field& field) {
  if (format_.pretty || unsorted_) return key(field.key);
  if (!std::exchange(first_, false)) out_.put(',');
  out_.put_padded(field.quoted);
}

template <class Write>
void Writer::array(Write write_elements) {
  out_.put('[');
  ++level_;
  first_ = true;
  write_elements();
  --level_;
  if (!std::exchange(first_, false)) new_line();
  out_.put(']');
}

template <class Write>
void Writer::object(bool in_order, Write write_members) {
  const bool outer = std::exchange(unsorted_, format_.sorted && !in_order);
  const std::size_t from = pieces_.size();
  out_.put('{');
  ++level_;
  first_ = true;
  write_members();
  if (unsorted_) sort(from);
  --level_;
  if (!std::exchange(first_, false)) new_line();
  out_.put('}');
  unsorted_ = outer;
}

// Puts the members of the innermost object into the order of their keys; of one key the last stands.
void Writer::sort(std::size_t from) {
  const auto first = pieces_.begin() + static_cast<std::ptrdiff_t>(from);
  const auto key = [&](const Piece& p) { return std::string_view(keys_).substr(p.key, p.key_size); };
  const auto not_before = [&](const Piece& a, const Piece& b) { return key(a) >= key(b); };
  if (first == pieces_.end()) return;
  const std::size_t keys = first->key;
  if (std::adjacent_find(first, pieces_.end(), not_before) != pieces_.end()) {
    struct Member {
      std::string_view key;
      std::string_view text;
    };
    const std::size_t begin = first->text;
    const std::string members(out_.from(begin));
    std::vector<Member> sorted;
    for (auto p = first; p != pieces_.end(); ++p) {
      const std::size_t end = p + 1 == pieces_.end() ? out_.size() : (p + 1)->text - 1;
      sorted.push_back({key(*p), std::string_view(members).substr(p->text - begin, end - p->text)});
    }
    std::ranges::stable_sort(sorted, {}, &Member::key);
    out_.cut(begin);
    for (std::size_t i = 0; i < sorted.size(); ++i) {
      if (i + 1 < sorted.size() && sorted[i].key == sorted[i + 1].key) continue;
      if (out_.size() != begin) out_.put(',');
      out_.put(sorted[i].text);
    }
  }
  pieces_.erase(first, pieces_.end());
  keys_.resize(keys);
}

template <class N>
void Writer::number(N n) {
  char* const to = out_.room(number_size);
  if constexpr (std::floating_point<N>)
    out_.written(print(to, n));
  else
    out_.written(std::to_chars(to, to + number_size, n).ptr);
}

template <class N>
void Writer::number(const void* o) {
  number(load<N>(o));
}

void Writer::raw(std::string_view text) {
  if (format_.pretty || format_.sorted) {
    Value value;
    Error error;
    read_text(text, type_of<Value>(), &value, error);
    return write(value);
  }
  // Without the white space between the tokens.
  bool in_string = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '"') in_string = !in_string;
    if (in_string || static_cast<unsigned char>(text[i]) > ' ') out_.put(text[i]);
    if (in_string && text[i] == '\\') out_.put(text[++i]);
  }
}

void Writer::write(const Type& type, const void* o) {
  switch (type.shape) {
    case Shape::boolean:
      out_.put(load<bool>(o) ? "true" : "false");
      return;
    case Shape::u8:
      return number<std::uint8_t>(o);
    case Shape::u16:
      return number<std::uint16_t>(o);
    case Shape::u32:
      return number<std::uint32_t>(o);
    case Shape::u64:
      return number<std::uint64_t>(o);
    case Shape::usize:
      return number<Index>(o);
    case Shape::i8:
      return number<std::int8_t>(o);
    case Shape::i16:
      return number<std::int16_t>(o);
    case Shape::i32:
      return number<std::int32_t>(o);
    case Shape::i64:
      return number<std::int64_t>(o);
    case Shape::f32:
      // A value tree knows doubles only: 33.333336 is 33.333335876464844 there.
      if (format_.sorted) return number(static_cast<double>(load<float>(o)));
      return number<float>(o);
    case Shape::f64:
      return number<double>(o);
    case Shape::text:
      return out_.put_string(*static_cast<const std::string*>(o));
    case Shape::value:
      return write(*static_cast<const Value*>(o));
    case Shape::raw:
      return raw(static_cast<const Raw*>(o)->text);
    case Shape::null:
      out_.put("null");
      return;
    case Shape::optional:
    case Shape::pointer:
      if (const void* const held = type.holder.get(o))
        write(*type.inner, held);
      else
        out_.put("null");
      return;
    case Shape::list:
    case Shape::set:
    case Shape::tuple:
      return list(type, o);
    case Shape::map: {
      // Only std::map is in order, and only as far as its keys are texts.
      return object(false, [&] { members(type, o); });
    }
    case Shape::object:
      return object(true, [&] { members(type, o); });
    case Shape::record:
      return object(!type.has_parts() || !type.flat.list.empty(), [&] { members(type, o); });
    case Shape::wrapped:
      return write(*type.inner, static_cast<const char*>(o) + type.offset);
    case Shape::spelled:
      return out_.put_string(type.spelled.print(type, o));
    case Shape::through: {
      Target target{this, type.inner};
      return type.through.write(type, o, &target, [](void* context, const void* wire) {
        const auto& t = *static_cast<Target*>(context);
        t.writer->write(*t.type, wire);
      });
    }
    case Shape::names:
      return out_.put_string(variant_name(type, o));
    case Shape::choice:
      return choice(type, o);
    case Shape::undescribed:
      break;
  }
  used_unfinished();
}

void Writer::write(const Value& value) {
  switch (value.kind()) {
    case Value::Kind::null:
      out_.put("null");
      return;
    case Value::Kind::boolean:
      out_.put(*value.boolean() ? "true" : "false");
      return;
    case Value::Kind::u64:
      return number(*value.u64());
    case Value::Kind::i64:
      return number(*value.i64());
    case Value::Kind::f64:
      return number(*value.number());
    case Value::Kind::string:
      return out_.put_string(*value.string());
    case Value::Kind::array:
      return array([&] {
        for (const Value& e : *value.array()) {
          element();
          write(e);
        }
      });
    case Value::Kind::object:
      return object(true, [&] {
        for (const auto& [k, v] : *value.object()) {
          key(k);
          write(v);
        }
      });
  }
}

void Writer::list(const Type& type, const void* o) {
  array([&] {
    if (type.shape == Shape::tuple) {
      for (const Field& field : type.fields.list) {
        element();
        write(*field.type, static_cast<const char*>(o) + field.offset);
      }
    } else if (type.shape == Shape::list) {
      std::size_t size = 0;
      const auto* at = static_cast<const char*>(type.list.data(o, size));
      for (; size > 0; --size, at += type.list.stride) {
        element();
        write(*type.inner, at);
      }
    } else {
      Target target{this, type.inner};
      type.set.each(o, &target, [](void* context, const void* e) {
        const auto& t = *static_cast<Target*>(context);
        t.writer->element();
        t.writer->write(*t.type, e);
      });
    }
  });
}

void Writer::choice(const Type& type, const void* o) {
  const Tagging& tagging = type.tagging;
  if (tagging.kind == Tagging::Kind::internal || tagging.kind == Tagging::Kind::adjacent) {
    return object(false, [&] { tagged(type, o); });
  }
  std::size_t index = 0;
  const void* const content = type.choice.get(o, index);
  const Type* const inner = type.contents[index];
  if (tagging.kind == Tagging::Kind::untagged) {
    if (inner)
      write(*inner, content);
    else
      out_.put("null");
  } else if (!inner) {
    out_.put_string(type.names[index]);
  } else {
    object(true, [&] {
      key(type.names[index]);
      write(*inner, content);
    });
  }
}

void Writer::tagged(const Type& type, const void* o) {
  std::size_t index = 0;
  const void* const content = type.choice.get(o, index);
  const Type* const inner = type.contents[index];
  key(type.tagging.tag);
  out_.put_string(type.names[index]);
  if (!inner) return;
  if (type.tagging.kind == Tagging::Kind::internal) return members(*inner, content);
  key(type.tagging.content);
  write(*inner, content);
}

void Writer::members(const Type& type, const void* o) {
  switch (type.shape) {
    case Shape::record:
      return fields(type, o);
    case Shape::choice:
      return tagged(type, o);
    case Shape::wrapped:
      return members(*type.inner, static_cast<const char*>(o) + type.offset);
    case Shape::optional:
    case Shape::pointer:
      if (const void* const held = type.holder.get(o)) members(*type.inner, held);
      return;
    case Shape::through: {
      Target target{this, type.inner};
      return type.through.write(type, o, &target, [](void* context, const void* wire) {
        const auto& t = *static_cast<Target*>(context);
        t.writer->members(*t.type, wire);
      });
    }
    case Shape::map: {
      Target target{this, type.inner, type.key};
      return type.map.each(o, &target, [](void* context, const void* k, const void* mapped) {
        const auto& t = *static_cast<Target*>(context);
        t.writer->key(t.key->shape == Shape::text ? *static_cast<const std::string*>(k) : key_text(*t.key, k));
        t.writer->write(*t.type, mapped);
      });
    }
    case Shape::object:
    case Shape::value: {
      const Object* const object =
          type.shape == Shape::object ? static_cast<const Object*>(o) : static_cast<const Value*>(o)->object();
      if (!object) return;
      for (const auto& [k, v] : *object) {
        key(k);
        write(v);
      }
      return;
    }
    default:
      return;  // nothing else has members
  }
}

void Writer::fields(const Type& type, const void* o) {
  if (type.flat.list.empty()) {
    for (const Field& f : type.fields.list) field(f, o);
    return;
  }
  const std::span<const Field> list = type.flat.list;
  for (std::size_t i = 0; i < list.size(); ++i) field(list[format_.sorted ? list[i].sorted : i], o);
}

void Writer::field(const Field& field, const void* o) {
  const void* const at = static_cast<const char*>(o) + field.offset;
  if (field.part) return members(*field.type, at);
  if (field.unwritten || (field.omitted && !field.type->holder.get(at))) return;
  key(field);
  write(*field.type, at);
}

}  // namespace json
