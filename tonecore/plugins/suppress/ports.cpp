#include "tonecore/plugins/suppress/ports.h"

#include <cstdio>

namespace tonecore::suppress {
namespace {

constexpr LADSPA_PortDescriptor control = LADSPA_PORT_CONTROL | LADSPA_PORT_INPUT;
constexpr LADSPA_PortRangeHintDescriptor bounded = LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_BOUNDED_ABOVE;
constexpr LADSPA_PortRangeHint toggle{LADSPA_HINT_TOGGLED | LADSPA_HINT_DEFAULT_0};
constexpr LADSPA_PortRangeHint factor{LADSPA_HINT_BOUNDED_BELOW | LADSPA_HINT_LOGARITHMIC | LADSPA_HINT_DEFAULT_1};

constexpr struct {
  const char* name;
  LADSPA_PortRangeHint hint;
} named_controls[]{
    {"Spillover", {bounded | LADSPA_HINT_INTEGER | LADSPA_HINT_DEFAULT_0, -1, 1}},
    {"Active Config", {LADSPA_HINT_INTEGER | LADSPA_HINT_DEFAULT_0, 0, 128}},
    {"Activate Enable Noise Suppression", toggle},
    {"Activate Enable Echo Suppression", toggle},
    {"Activate Output Gain", toggle},
    {"Activate Gain Curve", toggle},
    {"Activate Suppression Curve", toggle},
    {"Activate Output EQ", toggle},
    {"Noise Suppression Offset", {bounded | LADSPA_HINT_DEFAULT_0, -10, 10}},
    {"Enable Noise Suppression", toggle},
    {"Enable Echo Suppression", toggle},
    {"Output Gain", factor},
    {"Gain Level Low"},
    {"Gain Level High"},
    {"Gain Input Low"},
    {"Gain Input High"},
    {"Gain Slope Low"},
    {"Gain Slope Mid"},
    {"Gain Slope High"},
    {"Suppression Level Low"},
    {"Suppression Level High"},
    {"Suppression Input Low"},
    {"Suppression Input High"},
    {"Suppression Slope Low"},
    {"Suppression Slope Mid"},
    {"Suppression Slope High"},
};
static_assert(port::spillover + std::size(named_controls) == port::output_eq && port::count == 164);

}  // namespace

PortTable::PortTable() {
  std::size_t next = 0;
  const auto add = [&](LADSPA_PortDescriptor kind, const char* name, LADSPA_PortRangeHint hint) {
    kinds[next] = kind;
    names[next] = name;
    hints[next++] = hint;
  };
  const auto numbered = [&](const char* format, int number) {
    auto& name = numbered_names[next];
    std::snprintf(name.data(), name.size(), format, number);
    return name.data();
  };
  for (int channel = 0; channel < EXAUDIO_INPUTS; ++channel) {
    add(LADSPA_PORT_AUDIO | LADSPA_PORT_INPUT, numbered("Audio Input ch %d", channel), {});
  }
  for (int channel = 0; channel < EXAUDIO_OUTPUTS; ++channel) {
    add(LADSPA_PORT_AUDIO | LADSPA_PORT_OUTPUT, numbered("Audio Output ch %d", channel), {});
  }
  for (const auto& [name, hint] : named_controls) add(control, name, hint);
  for (int band = 0; next < port::count; ++band) {
    add(control, numbered("Output EQ Band %d Hz", band * 375 / 2), factor);
  }
}

}  // namespace tonecore::suppress
