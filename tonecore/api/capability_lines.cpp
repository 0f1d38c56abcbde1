#include "tonecore/api/capability_lines.h"

#include <syslog.h>

#include "tonecore/common/lists.h"

namespace tonecore {
namespace {

const char* support(bool supported) { return supported ? "supported" : "not supported"; }

void print_range(const char* name, const da_double_range& range, const char* unit) {
  syslog(LOG_INFO, "\t%s: %.02lf%s to %.02lf%s", name, da_range_double_get_min(&range), unit,
         da_range_double_get_max(&range), unit);
}

}  // namespace

void print_choice(const char* prefix, const char* name, bool supported) {
  syslog(LOG_INFO, "%s%s [%s]", prefix, name, support(supported));
}

void print_choices(std::span<const uint32_t> supported, const char* (*name_of)(int)) {
  for (int choice = 0; choice < std::ssize(supported); ++choice) print_choice("\t", name_of(choice), supported[choice]);
}

void print_frequencies(const da_int_range& range) {
  syslog(LOG_INFO, "\tFrequency range: %d Hz to %d Hz", da_range_int_get_min(&range), da_range_int_get_max(&range));
}

void print_gains(const da_double_range& range) { print_range("Gain range", range, " dB"); }

void print_equalizer(const da_eq_capabilities& equalizer) {
  syslog(LOG_INFO, "\tNumber of bands: %d", static_cast<int>(equalizer.bands));
  print_frequencies(equalizer.freq_range);
  print_gains(equalizer.gain_range);
  print_range("Q range", equalizer.q_range, "");
  print_choices(equalizer.types, da_streq_parametric_type);
}

void print_enhancements(const da_capabilities& port) {
  syslog(LOG_INFO, "\tAvailable enhancements:");
  for (const auto& [name, enhancement] : elements<sp_enhancement>(port.enhancements)) {
    syslog(LOG_INFO, "\t'%s' - %s", name, enhancement.description);
  }
}

void print_tone_generator(const da_capabilities& port) {
  print_frequencies(port.tone_generator_freq_range);
  print_gains(port.tone_generator_gain_range);
  print_choice("\t", "Mute", port.tone_generator_mute);
}

void print_mixer(const da_capabilities& port) {
  syslog(LOG_INFO, "\tMixing channels (IDs): %zu", port.mixer_channels);
  print_gains(port.mixer_gain_range);
}

void print_filter_banks(const da_capabilities& port) {
  const da_double_range* headroom = &port.vereviz_eq_headroom_range;
  syslog(LOG_INFO, "\tNumber of filter banks: %zu", port.vereviz_eq_banks);
  syslog(LOG_INFO, "\tNumber of filter bands in each filter bank: %zu", port.vereviz_eq_bands);
  syslog(LOG_INFO, "\tHeadroom limits: %.2lf dB to %.2lf dB in %.2lf dB steps", da_range_double_get_min(headroom),
         da_range_double_get_max(headroom), da_range_double_get_step(headroom));
}

void print_crossover(const da_capabilities& port) {
  print_gains(port.xo_gain_range);
  print_range("Delay range (microseconds)", port.xo_delay_range, " us");
  print_equalizer(port.xo_eq);
}

}  // namespace tonecore
