// One file of settings and its content. It belongs to the store.
#pragma once

#include <string>

#include "da_types.h"
#include "jansson_support/jansson_support.h"

namespace tonecore {

class Document {
 public:
  // Empty where the file is missing or damaged.
  Document(std::string path, bool writable);

  json_t* find(const char* key) const { return json_object_get(content_.get(), key); }
  // Null deletes the key. The change holds even if it can't be saved.
  da_error update(const char* key, json_t* value);

 private:
  void save();

  std::string path_;
  jansson_support::Json content_ = jansson_support::object();
  bool unsaved_ = false;
};

}  // namespace tonecore
