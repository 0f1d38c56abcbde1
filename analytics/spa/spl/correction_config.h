// The microphone's correction filter as the plug-in's configuration gives it. Free of state.
#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

namespace analytics::spa::spl {

struct Correction {
  std::array<float, 10> am, bm;  // a1 and then a2, b0 and then b1, of the five sections
  std::vector<float> fir;
};

// Logs what is wrong with the text.
std::optional<Correction> read_correction(std::string_view json);

}  // namespace analytics::spa::spl
