#include <plainkit.h>
#include <span>
#include <syslog.h>

#include "da_types.h"

namespace {

using Names = std::span<const char* const>;

constexpr const char* errors[]{"OK",
                               "No library loaded",
                               "Internal error",
                               "No input/output specified",
                               "Not implemented",
                               "Invalid argument",
                               "Version check failed",
                               "Not supported",
                               "Not found",
                               "No such port",
                               "Already exists"};
constexpr const char* channels[DA_CHANNEL_COUNT]{"left", "right"};
constexpr const char* level_types[DA_LEVEL_COUNT]{"Flat", "LAeq,slow", "LAeq,fast", "Headroom"};
constexpr const char* duplex_modes[DA_DUPLEX_COUNT]{"half-duplex", "full-duplex"};
constexpr const char* connection_modes[]{"individual", "combined", "not specified"};
constexpr const char* connection_types[DA_CONNECTION_COUNT]{"mic",       "headset_mic", "speaker", "telecoil",
                                                            "headphone", "line",        "digital", "internal"};
constexpr const char* signaling_types[DA_SIGNALING_COUNT]{"unbalanced", "balanced"};
constexpr const char* directions[]{"input", "output"};
constexpr const char* bypass_modes[DA_BYPASS_COUNT]{"all"};
constexpr const char* poe_classes[]{nullptr, nullptr, nullptr, "3", "4", nullptr, "6"};
constexpr const char* filter_types[DA_EQ_TYPE_COUNT]{"Peaking",   "Low-shelf", "High-shelf", "Low-pass",
                                                     "High-pass", "Band-pass", "Notch",      "All-pass"};
constexpr const char* property_types[DA_PROPERTY_COUNT]{"hardware gain", "hardware mute", "connection type",
                                                        "two-way communication", nullptr};
constexpr const char* value_types[]{nullptr, "double", "int"};

enum class Settings { None, Merged, Whole };  // Whole: taken from one level, without what the others add

struct Api {
  const char *name, *key;
  Settings settings = Settings::Merged;
  int type = DA_API_TYPE_STANDARD;
};
constexpr Api custom(const char* name, const char* key) {
  return {name, key, Settings::Merged, DA_API_TYPE_CUSTOM_PARAMETERS};
}
constexpr Api apis[DA_API_COUNT]{
    {"Levels", "api_1_levels", Settings::None},
    {"CompensationEQ", "api_1_int_eq"},
    {"EQ", "api_1_eq"},
    {"SoundProfile", "api_1_sound_profile"},
    {"AEC", "api_1_aec"},
    {"ToneGenerator", "api_1_tone_generator", Settings::None},
    custom("VerevizProcessing", "api_1_vereviz_processing"),
    custom("NoiseCancelling", "api_1_noise_cancelling"),
    custom("WindNoiseCancelling", "api_1_wind_noise_cancelling"),
    custom("LoudnessReference", "api_1_loudness_ref"),
    custom("OutputLoopbackMode", "api_1_loopback_mode"),
    custom("InputLoopbackMode", "api_1_mic_loopback_mode"),
    custom("AmplifierGain", "api_1_amp_gain"),
    {"PrintDebug", "api_1_print_debug", Settings::None},
    {"MixerMode", "api_1_mixer_mode", Settings::Whole},
    {"SupportedFrequencyRange", "api_1_supp_freq_range", Settings::Whole},
    {"NoiseReference", "api_1_noise_ref"},
    {"EnhancementEQ", "api_1_enhancement_eq"},
    {"VerevizEQ", "api_1_vereviz_eq"},
    {"ProtectionEQ", "api_1_protection_eq"},
    {"Crossover", "api_1_xo"},
    {"ConnectionMode", "api_1_connection_mode"},
    {"SpeakerReference", "api_1_speaker_ref"},
    {"BypassMode", "api_1_bypass_mode", Settings::None},
};

bool is_api(da_api api) { return api >= 0 && api < DA_API_COUNT; }

const char* name_of(Names names, int value) {
  return static_cast<std::size_t>(value) < names.size() ? names[value] : nullptr;
}

da_error value_of(Names names, const char* text, int* value) {
  std::size_t index = 0;
  if (!pk_reverse_str_lookup(names.data(), names.size(), text, &index)) return DA_ERROR_NOT_FOUND;
  *value = static_cast<int>(index);
  return DA_OK;
}

}  // namespace

const char* da_strerror(da_error code) { return name_of(errors, code); }
const char* da_strapi(da_api api) { return is_api(api) ? apis[api].name : nullptr; }
const char* da_strapi_key(da_api api) { return is_api(api) ? apis[api].key : nullptr; }
const char* da_strchannel(int channel) { return channel < 0 ? "no channel specified" : name_of(channels, channel); }
const char* da_strlevel_type(int type) { return name_of(level_types, type); }
const char* da_strduplex_mode(int mode) { return name_of(duplex_modes, mode); }
const char* da_strconnection_mode(int mode) { return name_of(connection_modes, mode); }
const char* da_strconnection_type(int type) { return name_of(connection_types, type); }
const char* da_strsignaling_type(int type) { return name_of(signaling_types, type); }
const char* da_strdirection(int direction) { return name_of(directions, direction); }
const char* da_streq_parametric_type(int type) { return name_of(filter_types, type); }
const char* da_strproperty_type(int type) { return name_of(property_types, type); }
const char* da_strpoe_class(int poe_class) { return name_of(poe_classes, poe_class); }
const char* da_strbypass_mode(int mode) { return name_of(bypass_modes, mode); }
const char* da_strvalue_type(int type) {
  return type == DA_VALUE_NONE ? "no value type required" : name_of(value_types, type);
}

da_error da_string_to_duplex_mode(const char* text, int* mode) {
  if (text && mode) return value_of(duplex_modes, text, mode);
  if (!text) {
    syslog(LOG_ERR, "Failed to convert duplex mode string since the input is NULL");
  } else {
    syslog(LOG_ERR, "Failed to convert duplex mode string '%s' since the output is NULL", text);
  }
  return DA_ERROR_INVALID_ARGUMENT;
}
da_error da_string_to_connection_mode(const char* text, int* mode) { return value_of(connection_modes, text, mode); }
da_error da_string_to_bypass_mode(const char* text, int* mode) { return value_of(bypass_modes, text, mode); }
da_error da_string_to_poe_class(const char* text, int* poe_class) { return value_of(poe_classes, text, poe_class); }
da_error da_string_to_channel(const char* text, int* channel) { return value_of(channels, text, channel); }

da_error da_get_api_type(da_api api, int* type) {
  if (!type || !is_api(api)) return DA_ERROR_INVALID_ARGUMENT;
  *type = apis[api].type;
  return DA_OK;
}
bool da_get_api_has_settings(da_api api) { return is_api(api) && apis[api].settings != Settings::None; }
bool da_get_api_should_merge_config(da_api api) { return !is_api(api) || apis[api].settings != Settings::Whole; }
bool da_poe_class_validate(int poe_class) { return da_strpoe_class(poe_class) != nullptr; }
