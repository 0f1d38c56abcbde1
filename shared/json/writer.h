// Writes a record as text by its table.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "json/output.h"
#include "json/type.h"
#include "json/value.h"
#include "json/write.h"

namespace json {

class Writer {
 public:
  Writer(std::string& text, Format format) : out_(text), format_(format) {}

  void write(const Type& type, const void* o);

 private:
  using Shape = Type::Shape;

  // A member of an object whose order isn't known before it is complete.
  struct Piece {
    std::size_t key;  // where its key begins in keys_
    std::size_t key_size;
    std::size_t text;  // where it begins in out_, behind the comma
  };
  struct Target {
    Writer* writer;
    const Type* type;
    const Type* key = nullptr;
  };

  void write(const Value& value);
  void raw(std::string_view text);
  void list(const Type& type, const void* o);
  void choice(const Type& type, const void* o);

  // What stands between the braces; also of a part that is flattened into another record.
  void members(const Type& type, const void* o);
  void fields(const Type& type, const void* o);
  void field(const Field& field, const void* o);
  void tagged(const Type& type, const void* o);

  template <class N>
  void number(const void* o);
  template <class N>
  void number(N n);

  template <class Write>
  void object(bool in_order, Write write_members);
  template <class Write>
  void array(Write write_elements);
  void key(std::string_view key);
  void key(const Field& field);
  void element();
  void new_line();
  void sort(std::size_t from);

  Output out_;
  const Format format_;
  std::size_t level_ = 0;
  bool first_ = true;      // nothing stands in the innermost object or array yet
  bool unsorted_ = false;  // the innermost object has to be sorted
  std::vector<Piece> pieces_;
  std::string keys_;
};

}  // namespace json
