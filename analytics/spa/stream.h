// What a host says about its stream, read within bounds: formats, configuration items, buffers. Free of state.
#pragma once

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "analytics/spa/soundsense.h"

namespace analytics::spa {

inline std::string_view name_in(const char (&field)[64]) { return {field, strnlen(field, sizeof field)}; }

// The input's name and the configuration's prefix are not compared.
inline bool audio_info_is_equal(const spa_soundsense_audio_info& a, const spa_soundsense_audio_info& b) {
  return a.raw.format == b.raw.format && a.raw.flags == b.raw.flags && a.raw.rate == b.raw.rate &&
         a.raw.channels == b.raw.channels && name_in(a.source_name) == name_in(b.source_name) &&
         std::equal(a.raw.position, a.raw.position + std::min(a.raw.channels, SPA_AUDIO_MAX_CHANNELS), b.raw.position);
}

// Calls the function with the value of each item that has this key.
void for_each_item(const spa_dict* dictionary, std::string_view key, auto&& function) {
  if (!dictionary) return;
  for (const spa_dict_item& item : std::span(dictionary->items, dictionary->n_items))
    if (item.key && item.key == key) function(std::string_view(item.value ? item.value : ""));
}

inline std::span<const spa_data> blocks_of(const spa_buffer& buffer) {
  return {buffer.datas, buffer.datas ? buffer.n_datas : 0};
}

// As many bytes from the block's start as its chunk has and its memory holds.
inline std::span<const std::byte> bytes_of(const spa_data& block) {
  if (!block.data || !block.chunk) return {};
  return {static_cast<const std::byte*>(block.data), std::min(block.chunk->size, block.maxsize)};
}

}  // namespace analytics::spa
