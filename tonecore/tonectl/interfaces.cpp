#include "tonecore/tonectl/interfaces.h"

#include "tonecore/tonectl/capabilities.h"
#include "tonecore/tonectl/commands.h"
#include "tonecore/tonectl/queries.h"

namespace tonecore::tonectl {
namespace {

// `first`: the arguments that come before the call's own.
template <auto set, auto... first>
da_error or_reset(const Context& context, json_t* request) {
  return is_empty(request) ? da_api_reset(&context.port, context.api) : set(first..., context, request);
}

template <auto act>
da_error when_empty(const Context& context, json_t* request) {
  return is_empty(request) ? act(context) : DA_ERROR_INVALID_ARGUMENT;
}

template <auto tell, auto... first>
Answer plain(const Context& context, json_t* request) {
  if (!is_empty(request)) return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
  return tell(first..., context);
}

template <auto set, auto get>
constexpr Interface a_switch(da_api api) {
  return {.api = api, .set = or_reset<set_switch, set>, .get = plain<get_switch, get>};
}

template <auto set, auto get, auto range>
constexpr Interface a_gain(da_api api) {
  return {.api = api,
          .set = or_reset<set_gain, set>,
          .get = plain<get_gain, get>,
          .capabilities = plain<gain_capabilities, range>};
}

template <auto set, auto get, auto limits>
constexpr Interface an_equalizer(da_api api) {
  return {.api = api,
          .set = or_reset<set_equalizer, set>,
          .get = plain<get_equalizer, get>,
          .capabilities = plain<equalizer_capabilities, limits>};
}

constexpr Interface table[]{
    {.api = DA_API_LEVELS, .get = get_levels, .capabilities = plain<level_capabilities>},
    {.api = DA_API_TONE_GENERATOR, .set = set_tone_generator, .capabilities = plain<tone_generator_capabilities>},
    {.api = DA_API_PRINT_DEBUG, .set = when_empty<print_debug>},
    {.api = DA_API_AEC, .set = or_reset<set_aec>, .get = plain<get_aec>, .capabilities = plain<aec_capabilities>},
    a_switch<da_set_dp_1, da_get_dp_1>(DA_API_VEREVIZ_PROCESSING),
    a_switch<da_set_nc_1, da_get_nc_1>(DA_API_NOISE_CANCELLING),
    a_switch<da_set_wnc_1, da_get_wnc_1>(DA_API_WIND_NOISE_CANCELLING),
    a_switch<da_set_loopback_mode_1, da_get_loopback_mode_1>(DA_API_OUTPUT_LOOPBACK_MODE),
    a_switch<da_set_mic_loopback_mode_1, da_get_mic_loopback_mode_1>(DA_API_INPUT_LOOPBACK_MODE),
    an_equalizer<da_set_int_eq_1, da_get_int_eq_1, &da_capabilities::compensation_eq>(DA_API_COMPENSATION_EQ),
    an_equalizer<da_set_eq_1, da_get_eq_1, &da_capabilities::eq>(DA_API_EQ),
    {.api = DA_API_SOUND_PROFILE,
     .add = add_sound_profile,
     .remove = remove_sound_profile,
     .set = or_reset<set_sound_profile>,
     .get = plain<get_sound_profile>,
     .capabilities = plain<sound_profile_capabilities>},
    a_gain<da_set_loudness_ref_1, da_get_loudness_ref_1, &da_capabilities::loudness_ref_range>(
        DA_API_LOUDNESS_REFERENCE),
    a_gain<da_set_amp_gain_1, da_get_amp_gain_1, &da_capabilities::amp_gain_range>(DA_API_AMPLIFIER_GAIN),
    {.api = DA_API_MIXER_MODE,
     .set = or_reset<set_mixer>,
     .get = plain<get_mixer>,
     .capabilities = plain<mixer_capabilities>},
    {.api = DA_API_SUPPORTED_FREQUENCY_RANGE,
     .set = or_reset<set_frequency_range>,
     .get = plain<get_frequency_range>,
     .capabilities = plain<frequency_range_capabilities>},
    a_gain<da_set_noise_ref_1, da_get_noise_ref_1, &da_capabilities::noise_ref_range>(DA_API_NOISE_REFERENCE),
    {.api = DA_API_VEREVIZ_EQ, .set = or_reset<set_dynamic_eq>, .get = plain<get_dynamic_eq>},
    {.api = DA_API_BYPASS_MODE, .set = set_bypass, .capabilities = plain<bypass_capabilities>},
    {.api = base_interface, .set = when_empty<reset_everything>, .capabilities = plain<port_capabilities>},
};

}  // namespace

std::span<const Interface> interfaces() { return table; }

std::string short_name(da_api api) {
  int type = DA_API_TYPE_STANDARD;
  da_get_api_type(api, &type);
  return std::string(type == DA_API_TYPE_CUSTOM_PARAMETERS ? "CustomParameters." : "") + da_strapi(api);
}

}  // namespace tonecore::tonectl
