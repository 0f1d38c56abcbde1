// The ports that the four Exaudio plug-ins share, and the kit's parameters behind them. Constant.
#pragma once

#include <array>
#include <cstdint>
#include <exaudio.h>
#include <ladspa.h>

namespace tonecore::suppress {

namespace port {
enum : unsigned long {
  first_output = EXAUDIO_INPUTS,
  spillover = first_output + EXAUDIO_OUTPUTS,  // the first control
  active_config,
  activate_noise_suppression,
  activate_echo_suppression,
  activate_output_gain,
  activate_gain_curve,
  activate_suppression_curve,
  activate_output_eq,
  noise_suppression_offset,
  enable_noise_suppression,
  enable_echo_suppression,
  output_gain,
  gain_curve,
  suppression_curve = gain_curve + 7,
  output_eq = suppression_curve + 7,
  count = output_eq + 128,
};
}  // namespace port

// Consecutive ports that go to consecutive parameters of the kit, as long as their switch is on.
struct Parameters {
  unsigned long activated_by, first_port, count;
  std::uint32_t first_code;
};

constexpr std::uint32_t code(std::uint32_t block, std::uint32_t group, std::uint32_t index) {
  return block << 24 | group << 16 | index;
}

inline constexpr Parameters kit_parameters[]{
    {port::activate_noise_suppression, port::noise_suppression_offset, 1, code(6, 4, 1)},
    {port::activate_noise_suppression, port::enable_noise_suppression, 1, code(1, 1, 0)},
    {port::activate_echo_suppression, port::enable_echo_suppression, 1, code(1, 1, 1)},
    {port::activate_output_gain, port::output_gain, 1, code(1, 2, 0)},
    {port::activate_gain_curve, port::gain_curve, 7, code(6, 2, 0)},
    {port::activate_suppression_curve, port::suppression_curve, 7, code(6, 3, 0)},
    {port::activate_output_eq, port::output_eq, 128, code(15, 1, 0)},
};

// As a descriptor wants them.
struct PortTable {
  PortTable();
  PortTable(const PortTable&) = delete;

  std::array<LADSPA_PortDescriptor, port::count> kinds;
  std::array<const char*, port::count> names;
  std::array<LADSPA_PortRangeHint, port::count> hints;
  std::array<std::array<char, 32>, port::count> numbered_names;
};

// -1, 0 or 1.
inline int sign(LADSPA_Data value) { return (value > 0) - (value < 0); }

}  // namespace tonecore::suppress
