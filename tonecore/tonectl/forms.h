// The words and lists that requests and answers share. These are not the words of the stored settings.
#pragma once

#include <optional>
#include <vector>

#include "tonecore/tonectl/interfaces.h"

namespace tonecore::tonectl {

using Words = std::span<const char* const>;

inline constexpr const char* level_types[DA_LEVEL_COUNT]{"flat", "laeq,slow", "laeq,fast", "headroom"};
inline constexpr const char* duplex_modes[DA_DUPLEX_COUNT]{"half", "full"};
inline constexpr const char* bypass_modes[DA_BYPASS_COUNT]{"all"};

std::optional<int> value_of(Words words, const char* word);

// Of a JSON array.
std::expected<std::vector<da_eq_band>, da_error> tonectl_json_to_eq(json_t* listed);
// {"bands": [...]}
Answer tonectl_eq_to_json(std::span<const da_eq_band> bands);

}  // namespace tonecore::tonectl
