// What one type looks like on the wire: the table that the readers and writers walk. Tables are made once,
// from the descriptions (record.h) and never change; any thread may read them.
// Every type costs one table and a handful of one-line functions, so that readers and writers are no templates.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace json {

struct Type;

// A place in a list. It travels as any number of 64 bits does, but the failure texts call it "usize".
using Index = unsigned long long;
static_assert(!std::is_same_v<Index, std::uint64_t>);

enum class Unknown : std::uint8_t { skipped, refused };

struct Tagging {
  enum class Kind : std::uint8_t { external, internal, adjacent, untagged };
  Kind kind = Kind::external;
  std::string_view tag;
  std::string_view content;
  Unknown unknown = Unknown::refused;  // members beside an adjacent tag and its content
  bool counted = true;                 // an internal tag may also be the variant's place in the list
};

struct Field {
  std::string_view key;
  const Type* type = nullptr;
  std::uint32_t offset = 0;
  bool required = true;    // the key must be there
  bool defaulted = false;  // a short array may end before it
  bool omitted = false;    // left out when absent
  bool unwritten = false;  // read, never written
  bool part = false;       // a flattened one, which has no key

  // Set when the record's table is made:
  std::string_view quoted;      // "key": with padding behind it, so that it can be copied and compared in blocks
  std::uint16_t sorted = 0;     // in fields[i]: which field is the i-th in the order of the keys
  std::uint16_t successor = 0;  // the one that follows this in that order
};

struct Fields {
  std::span<const Field> list;
  std::uint64_t required = 0;  // one bit for each
};
inline constexpr std::size_t most_fields = 64;

// Callbacks into the reader or writer: they fill or take one object of the type that the table names.
using Fill = bool (*)(void* context, void* object);
using Take = void (*)(void* context, const void* object);
using TakePair = void (*)(void* context, const void* key, const void* object);

struct Type {
  enum class Shape : std::uint8_t {
    undescribed,  // the table is in the making
    boolean,
    u8,
    u16,
    u32,
    u64,
    usize,
    i8,
    i16,
    i32,
    i64,
    f32,
    f64,
    text,
    value,
    object,    // json::Value, json::Object
    raw,       // json::Raw
    null,      // a record without content that travels as null
    optional,  // std::optional
    pointer,   // std::unique_ptr, std::shared_ptr: travels as what it points to
    list,      // std::vector
    set,
    map,
    wrapped,  // travels as the one member at `offset`
    spelled,  // text with a form of its own
    through,  // travels as another record
    names,    // an enumeration without content
    record,
    tuple,  // a record that is an array only
    choice,
  };

  Shape shape = Shape::undescribed;
  std::uint8_t size = 0;  // names: bytes of the enumeration
  Unknown unknown = Unknown::skipped;
  std::uint32_t offset = 0;
  std::string_view kind;        // record, tuple: "struct", "struct variant"
  std::string_view name;        // spelled: what a value of another kind was expected to be
  const Type* inner = nullptr;  // element, content or stand-in
  const Type* key = nullptr;
  Fields fields;                            // as described
  Fields flat;                              // with the members of flattened parts in their places; empty where a part
                                            // is no plain record
  std::span<const std::string_view> names;  // names, choice
  std::span<const Type* const> contents;    // choice: null pointer for a variant without content
  Tagging tagging;

  struct Holder {
    void* (*emplace)(void* holder);          // a fresh value
    const void* (*get)(const void* holder);  // null pointer when absent
    void (*reset)(void* holder);
  };
  struct List {
    void* (*append)(void* list);
    void (*clear)(void* list);
    const void* (*data)(const void* list, std::size_t& size);
    std::size_t stride;
  };
  struct Set {
    bool (*insert)(void* set, void* context, Fill element);
    void (*clear)(void* set);
    void (*each)(const void* set, void* context, Take element);
  };
  struct Map {
    void* (*insert)(void* map, void* context, Fill key);  // the fresh value; null pointer when the key was refused
    void (*clear)(void* map);
    void (*each)(const void* map, void* context, TakePair member);
  };
  struct Spelled {
    bool (*parse)(const Type& type, std::string_view text, void* object, std::string& fault);
    std::string (*print)(const Type& type, const void* object);
  };
  struct Through {
    bool (*read)(const Type& type, void* context, Fill wire, void* object, std::string& fault);
    void (*write)(const Type& type, const void* object, void* context, Take wire);
  };
  struct Choice {
    void* (*emplace)(void* choice, std::size_t index);
    const void* (*get)(const void* choice, std::size_t& index);
  };
  union {
    Holder holder = {};
    List list;
    Set set;
    Map map;
    Spelled spelled;
    Through through;
    Choice choice;
  };
  // The functions that a spelled or through description names, under their own types again in the calls above.
  void (*from)() = nullptr;
  void (*to)() = nullptr;

  bool has_parts() const { return flat.list.data() != fields.list.data(); }
};

const Type& with_tables_locked(const Type* (*make)());

Type record_type(Type::Shape shape, std::string_view kind, std::string_view name, Unknown unknown,
                 std::span<Field> fields);

}  // namespace json
