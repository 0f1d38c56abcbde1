// A word of state bits that several threads change.
#pragma once

#include <atomic>
#include <cstdint>

namespace analytics {

// Sets one mask and clears another in one step; gives the previous value.
inline std::uint32_t atomic_bitset_spin(std::uint32_t& word, std::uint32_t set, std::uint32_t clear) {
  const std::atomic_ref shared(word);
  std::uint32_t old = shared.load(std::memory_order_relaxed);
  while (!shared.compare_exchange_weak(old, (old | set) & ~clear)) {
  }
  return old;
}

inline bool has_bits(std::uint32_t& word, std::uint32_t mask) { return (std::atomic_ref(word).load() & mask) == mask; }

}  // namespace analytics
