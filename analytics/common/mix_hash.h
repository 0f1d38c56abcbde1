// A quick hash over a table of random words. It spreads names and finds torn copies; it withstands no attacker.
#pragma once

#include <array>
#include <cstddef>
#include <span>

namespace analytics {

template <class Word>
using MixTable = std::array<Word, 256>;

// One component of L'Ecuyer's combined Tausworthe generators.
template <class Word>
struct Tausworthe {
  Word state;
  int feedback_left, feedback_right, unused_bits, shift;

  constexpr Word next() {
    const Word feedback = ((state << feedback_left) ^ state) >> feedback_right;
    return state = (state >> unused_bits << unused_bits << shift) ^ feedback;
  }
};

template <class Word, std::size_t count>
constexpr MixTable<Word> make_mix_table(std::array<Tausworthe<Word>, count> components) {
  MixTable<Word> table{};
  for (Word& word : table)
    for (auto& component : components) word ^= component.next();
  return table;
}

template <class Word>
constexpr Word mix_hash(const MixTable<Word>& table, std::span<const std::byte> bytes, Word seed) {
  Word hash = seed;
  for (std::size_t i = bytes.size(); i-- > 0;)
    hash = (hash * 5) ^ table[(std::to_integer<std::size_t>(bytes[i]) + i) & 0xff];
  return hash;
}

}  // namespace analytics
