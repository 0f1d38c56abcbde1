#include "tonecore/tonectl/capabilities.h"

#include <syslog.h>

#include "tonecore/common/band_types.h"
#include "tonecore/common/lists.h"
#include "tonecore/tonectl/forms.h"

namespace tonecore::tonectl {

using namespace jansson_support;

namespace {

Json integers(const da_int_range& range) {
  return object("min", da_range_int_get_min(&range), "max", da_range_int_get_max(&range));
}

Json reals(const da_double_range& range) {
  return object("min", da_range_double_get_min(&range), "max", da_range_double_get_max(&range));
}

Json choices(Words words, std::span<const std::uint32_t> supported) {
  Json listed = array();
  for (std::size_t index = 0; index < words.size(); ++index) {
    if (supported[index]) append(listed, words[index]);
  }
  return listed;
}

Json limits_of(const da_eq_capabilities& equalizer) {
  return object("bands", equalizer.bands, "type", choices(band_type_names, equalizer.types), "freq",
                integers(equalizer.freq_range), "gain", reals(equalizer.gain_range), "q", reals(equalizer.q_range));
}

}  // namespace

Json gain_capabilities(da_double_range da_capabilities::*range, const Context& context) {
  return object("gain", reals(context.capabilities.*range));
}

Json equalizer_capabilities(da_eq_capabilities da_capabilities::*equalizer, const Context& context) {
  return limits_of(context.capabilities.*equalizer);
}

Json level_capabilities(const Context& context) {
  return object("type", choices(level_types, context.capabilities.level_types));
}

Json tone_generator_capabilities(const Context& context) {
  const da_capabilities& port = context.capabilities;
  return object("mute", port.tone_generator_mute != 0, "freq", integers(port.tone_generator_freq_range), "gain",
                reals(port.tone_generator_gain_range));
}

Json aec_capabilities(const Context& context) {
  return object("duplex", choices(duplex_modes, context.capabilities.aec_duplex));
}

Json mixer_capabilities(const Context& context) {
  Json channels = array();
  for (std::size_t channel = 0; channel < context.capabilities.mixer_channels; ++channel) append(channels, channel);
  return object("channels", std::move(channels), "gain", reals(context.capabilities.mixer_gain_range));
}

Json frequency_range_capabilities(const Context& context) {
  const da_int_range& range = context.capabilities.supp_freq_range;
  return object("low", integers(range), "high", integers(range));
}

Json bypass_capabilities(const Context& context) {
  return object("mode", choices(bypass_modes, context.capabilities.bypass_modes));
}

Answer sound_profile_capabilities(const Context& context) {
  pk_list* known = nullptr;
  if (const da_error error = da_get_sound_profiles_1(&known)) return std::unexpected(error);
  Json enhancements = array(), profiles = array();
  for (const auto& [name, enhancement] : elements<sp_enhancement>(context.capabilities.enhancements)) {
    append(enhancements, object("name", name, "description", enhancement.description));
  }
  for (const auto& [name, profile] : elements<sp_sound_profile>(known)) {
    if (Answer eq = tonectl_eq_to_json({profile.bands, profile.count})) {
      append(profiles, object("name", name, "enhancement", profile.enhancement.name, "eq", std::move(*eq), "custom",
                              !profile.pre_installed));
    } else {
      syslog(LOG_WARNING, "Failed to convert profile '%s' to JSON", name);
    }
  }
  return object("enhancement", std::move(enhancements), "eq", limits_of(context.capabilities.sound_profile_eq),
                "profiles", std::move(profiles));
}

Json port_capabilities(const Context& context) {
  const da_capabilities& port = context.capabilities;
  const auto is = [&](int state) { return da_port_has_state(&context.port, state); };
  Json answer = is(DA_PORT_BASE)      ? object("devices", port.devices)
                : is(DA_PORT_CHANNEL) ? object()
                : is(DA_PORT_IO)      ? object("channels", port.channels)
                                      : object("outputs", port.outputs, "inputs", port.inputs);
  Json apis = array();
  for (const Interface& interface : interfaces()) {
    if (interface.api != base_interface && port.supported[interface.api]) append(apis, short_name(interface.api));
  }
  if (json_array_size(apis.get())) set(answer, "apis", std::move(apis));
  return answer;
}

}  // namespace tonecore::tonectl
