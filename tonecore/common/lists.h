// The lists and arrays that cross the libraries' C border, as C++ code reads and fills them.
#pragma once

#include <algorithm>
#include <cstring>
#include <plainkit.h>
#include <ranges>
#include <vector>

#include "base/owned.h"

namespace tonecore {

using List = base::Owned<pk_list, pk_list_free>;

// Memory is not something that these libraries can do without.
template <class T>
T* allocated(T* memory) {
  if (!memory) std::abort();
  return memory;
}

// The copies are freed with free.
inline char* copy_text(const char* text) { return text ? allocated(strdup(text)) : nullptr; }

template <class T>
T* copy_record(const T& record) {
  return new (allocated(std::malloc(sizeof(T)))) T(record);
}

// Null for no elements.
template <std::ranges::sized_range Elements, class T = std::ranges::range_value_t<Elements>>
T* copy_array(const Elements& elements) {
  if (std::ranges::empty(elements)) return nullptr;
  T* copy = static_cast<T*>(allocated(std::calloc(std::ranges::size(elements), sizeof(T))));
  std::ranges::copy(elements, copy);
  return copy;
}

inline List new_list() { return List(allocated(pk_list_new())); }

// A list that owns its keys, and records that `free_members` empties.
template <class T, void (*free_members)(T&) = nullptr>
class OwningList {
 public:
  OwningList() {
    pk_list_register_destroy_key_func(get(), std::free);
    pk_list_register_destroy_value_func(get(), destroy);
  }

  void add(const T& record) {
    if (!pk_list_add(get(), copy_record(record))) std::abort();
  }
  // False when the key is taken; the record's members are freed then.
  bool add(const char* key, const T& record) {
    base::Allocated<char> own_key(copy_text(key));
    base::Owned<T, destroy> own_record(copy_record(record));
    return pk_list_add_key(get(), own_key.get(), own_record.get()) && own_key.release() && own_record.release();
  }

  pk_list* get() const { return list_.get(); }
  pk_list* release() { return list_.release(); }

 private:
  static void destroy(void* record) {
    if constexpr (free_members != nullptr) free_members(*static_cast<T*>(record));
    std::free(record);
  }

  List list_ = new_list();
};

template <class T>
struct Element {
  const char* key;
  const T& value;
};

// A missing list has none.
template <class T>
std::vector<Element<T>> elements(const pk_list* list) {
  std::vector<Element<T>> all;
  const auto collect = [](const char* key, void* value, void*, void* user) {
    static_cast<decltype(all)*>(user)->push_back({key, *static_cast<T*>(value)});
    return true;
  };
  if (list) pk_list_for_each(list, collect, &all);
  return all;
}

template <class T>
const T* find(const pk_list* list, const char* key) {
  void* value = nullptr;
  return list && key && pk_list_get_key(list, key, &value) ? static_cast<T*>(value) : nullptr;
}

}  // namespace tonecore
