// Searching text sixteen bytes at a time, in what the compiler makes SSE2 or NEON instructions of.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace json {

using Block = unsigned char __attribute__((vector_size(16)));

inline Block load_block(const char* from) {
  Block b;
  std::memcpy(&b, from, sizeof b);
  return b;
}

inline bool has_match(Block matches) {
  std::uint64_t halves[2];
  std::memcpy(halves, &matches, sizeof halves);
  return (halves[0] | halves[1]) != 0;
}

// The first byte whose bits are set in a comparison's result; 16 where there is none.
inline std::size_t first_match(Block matches) {
  static_assert(std::endian::native == std::endian::little);
  std::uint64_t halves[2];
  std::memcpy(halves, &matches, sizeof halves);
  if (halves[0]) return static_cast<std::size_t>(std::countr_zero(halves[0])) / 8;
  if (halves[1]) return 8 + static_cast<std::size_t>(std::countr_zero(halves[1])) / 8;
  return 16;
}

}  // namespace json
