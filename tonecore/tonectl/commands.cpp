#include "tonecore/tonectl/commands.h"

#include <plainkit.h>

#include "tonecore/tonectl/forms.h"

namespace tonecore::tonectl {
namespace {

constexpr da_error invalid = DA_ERROR_INVALID_ARGUMENT;

// A flag that a request may leave out: as jansson reads it, and as libtonecore takes it.
struct OptionalFlag {
  const bool* given() {
    value = read > 0;
    return read < 0 ? nullptr : &value;
  }

  int read = -1;
  bool value = false;
};

std::expected<std::vector<da_eq_band>, da_error> read_bands(json_t* listed) {
  if (!listed) return {};
  if (!json_is_array(listed)) return std::unexpected(invalid);
  return tonectl_json_to_eq(listed);
}

}  // namespace

da_error set_switch(decltype(da_set_nc_1) set, const Context& context, json_t* request) {
  int enabled = false;
  return json_unpack(request, "{s:b !}", "enabled", &enabled) ? invalid : set(&context.port, enabled);
}

da_error set_gain(decltype(da_set_amp_gain_1) set, const Context& context, json_t* request) {
  double gain = 0;
  return json_unpack(request, "{s:F !}", "gain", &gain) ? invalid : set(&context.port, gain);
}

da_error set_equalizer(decltype(da_set_eq_1) set, const Context& context, json_t* request) {
  json_t* listed = nullptr;
  OptionalFlag enabled;
  if (json_unpack(request, "{s?o, s?b !}", "bands", &listed, "enabled", &enabled.read)) return invalid;
  auto bands = read_bands(listed);
  if (!bands) return bands.error();
  da_eq_band* first = bands->empty() ? nullptr : bands->data();
  return set(&context.port, listed ? &first : nullptr, bands->size(), enabled.given());
}

da_error set_aec(const Context& context, json_t* request) {
  int enabled = false;
  const char* word = nullptr;
  if (json_unpack(request, "{s:b, s?s !}", "enabled", &enabled, "duplex", &word)) return invalid;
  const std::optional<int> duplex = word ? value_of(duplex_modes, word) : DA_UNSET;
  return duplex ? da_set_aec_1(&context.port, *duplex, enabled) : invalid;
}

da_error set_mixer(const Context& context, json_t* request) {
  std::vector<std::int32_t> channels;
  std::vector<double> gains;
  const char* key;
  json_t* gain;
  json_object_foreach(request, key, gain) {
    int channel = 0;
    if (!pk_str_to_int(key, &channel) || channel < 0 || !json_is_number(gain)) return invalid;
    channels.push_back(channel);
    gains.push_back(json_number_value(gain));
  }
  return da_set_mixer_mode_1(&context.port, channels.data(), gains.data(), gains.size());
}

da_error set_frequency_range(const Context& context, json_t* request) {
  json_int_t low = DA_UNSET, high = DA_UNSET;
  if (json_unpack(request, "{s?I, s?I !}", "low", &low, "high", &high) || !std::in_range<int>(low) ||
      !std::in_range<int>(high)) {
    return invalid;
  }
  return da_set_supp_freq_range_1(&context.port, static_cast<int>(low), static_cast<int>(high));
}

da_error set_dynamic_eq(const Context& context, json_t* request) {
  OptionalFlag enabled, legacy;
  if (json_unpack(request, "{s?b, s?b !}", "enabled", &enabled.read, "legacy", &legacy.read)) return invalid;
  return da_set_vereviz_eq_1(&context.port, nullptr, enabled.given(), legacy.given());
}

da_error set_sound_profile(const Context& context, json_t* request) {
  const char* name = nullptr;
  return json_unpack(request, "{s:s !}", "name", &name) ? invalid : da_set_sound_profile_1(&context.port, name);
}

da_error add_sound_profile(const Context& context, json_t* request) {
  sp_sound_profile profile{};
  json_t* listed = nullptr;
  if (json_unpack(request, "{s:s, s:s, s?{s:o !} !}", "name", &profile.name, "enhancement", &profile.enhancement.name,
                  "eq", "bands", &listed)) {
    return invalid;
  }
  auto bands = read_bands(listed);
  if (!bands) return bands.error();
  profile.bands = bands->empty() ? nullptr : bands->data();
  profile.count = bands->size();
  return da_add_sound_profile_1(&context.port, &profile);
}

da_error remove_sound_profile(const Context&, json_t* request) {
  const char* name = nullptr;
  return json_unpack(request, "{s:s !}", "name", &name) ? invalid : da_remove_sound_profile_1(name);
}

da_error set_tone_generator(const Context& context, json_t* request) {
  if (const da_capabilities& port = context.capabilities; is_empty(request)) {
    return da_set_tone_generator_1(&context.port, false, port.tone_generator_mute,
                                   da_range_int_get_min(&port.tone_generator_freq_range),
                                   da_range_double_get_min(&port.tone_generator_gain_range));
  }
  json_int_t frequency = 0;
  double gain = 0;
  int mute = false, enabled = false;
  if (json_unpack(request, "{s:I, s:F, s?b, s:b !}", "freq", &frequency, "gain", &gain, "mute", &mute, "enabled",
                  &enabled) ||
      frequency <= 0 || !std::in_range<int>(frequency)) {
    return invalid;
  }
  return da_set_tone_generator_1(&context.port, enabled, mute, static_cast<int>(frequency), gain);
}

da_error set_bypass(const Context& context, json_t* request) {
  int enabled = false;
  const char* word = bypass_modes[DA_BYPASS_ALL];
  if (!is_empty(request) && json_unpack(request, "{s:b, s?s !}", "enabled", &enabled, "mode", &word)) return invalid;
  const auto mode = value_of(bypass_modes, word);
  return mode ? da_set_bypass_mode_1(&context.port, enabled, *mode) : invalid;
}

da_error print_debug(const Context& context) { return da_print_debug_1(&context.port); }

da_error reset_everything(const Context& context) {
  if (!da_port_has_state(&context.port, DA_PORT_BASE)) return da_api_reset(&context.port, DA_API_ALL);
  da_error result = DA_OK;
  for (int index = 0; std::cmp_less(index, context.capabilities.devices); ++index) {
    const da_port device = da_port_device(index);
    if (const da_error error = da_api_reset(&device, DA_API_ALL)) result = error;
  }
  return result;
}

}  // namespace tonecore::tonectl
