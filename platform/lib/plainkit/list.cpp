#include <algorithm>
#include <cstring>
#include <vector>

#include "plainkit.h"

struct pk_list {
  struct Element {
    const char* key;
    void* value;
  };

  auto find(const char* key) const {
    return std::ranges::find_if(elements, [&](Element one) { return key && one.key && !std::strcmp(one.key, key); });
  }
  bool append(Element element) try {
    elements.push_back(element);
    return true;
  } catch (const std::bad_alloc&) {
    return false;
  }
  void destroy(Element element) const {
    if (destroy_key && element.key) destroy_key(const_cast<char*>(element.key));
    if (destroy_value) destroy_value(element.value);
  }

  std::vector<Element> elements;
  pk_destroy_func destroy_key = nullptr, destroy_value = nullptr;
};

pk_list* pk_list_new() { return new (std::nothrow) pk_list; }

void pk_list_register_destroy_value_func(pk_list* list, pk_destroy_func destroy) {
  if (list) list->destroy_value = destroy;
}

void pk_list_register_destroy_key_func(pk_list* list, pk_destroy_func destroy) {
  if (list) list->destroy_key = destroy;
}

bool pk_list_add(pk_list* list, void* value) { return list && list->append({nullptr, value}); }

bool pk_list_add_key(pk_list* list, const char* key, void* value) {
  return list && key && list->find(key) == list->elements.end() && list->append({key, value});
}

bool pk_list_get_key(const pk_list* list, const char* key, void** value) {
  if (!list) return false;
  const auto found = list->find(key);
  if (found == list->elements.end()) return false;
  if (value) *value = found->value;
  return true;
}

bool pk_list_for_each(const pk_list* list, pk_list_func function, void* user) {
  const auto call = [&](pk_list::Element one) { return function(one.key, one.value, nullptr, user); };
  return list && std::ranges::all_of(list->elements, call);
}

bool pk_list_remove_key(pk_list* list, const char* key) {
  if (!list) return false;
  const auto found = list->find(key);
  if (found == list->elements.end()) return false;
  list->destroy(*found);
  list->elements.erase(found);
  return true;
}

size_t pk_list_size(const pk_list* list) { return list ? list->elements.size() : 0; }

void pk_list_free(pk_list* list) {
  if (!list) return;
  for (const auto element : list->elements) list->destroy(element);
  delete list;
}
