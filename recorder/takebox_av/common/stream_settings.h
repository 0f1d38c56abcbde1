// A view of the table in which a reader describes one stream. The table is the reader's, and doesn't change.
#pragma once

#include <cstdint>
#include <glib.h>
#include <span>
#include <string_view>

namespace recorder {

class StreamSettings {
 public:
  StreamSettings(GHashTable* table = nullptr) : table_(table) {}

  explicit operator bool() const { return table_; }  // whether there is such a stream
  GHashTable* table() const { return table_; }

  const char* text(const char* key, const char* otherwise = "") const {
    const void* value = table_ ? g_hash_table_lookup(table_, key) : nullptr;
    return value ? static_cast<const char*>(value) : otherwise;
  }
  bool is(const char* key, std::string_view value) const { return text(key) == value; }
  std::int64_t number(const char* key) const { return g_ascii_strtoll(text(key), nullptr, 10); }  // 0 if missing

  // The codec's configuration; empty if there is none.
  std::span<const std::uint8_t> extradata() const {
    const char* bytes = text("extradata", nullptr);
    const std::int64_t size = number("extradatasize");
    if (!bytes || size <= 0) return {};
    return {reinterpret_cast<const std::uint8_t*>(bytes), static_cast<std::size_t>(size)};
  }

 private:
  GHashTable* table_;
};

}  // namespace recorder
