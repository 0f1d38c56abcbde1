/* The vocabulary of the DSP API: result codes, the APIs, the small enumerations and their names.
 * Any thread may call these functions. Their texts are static; NULL stands for a value without a name. */
#pragma once

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct pk_list pk_list;

typedef int da_error;
enum {
  DA_OK,
  DA_ERROR_NO_LIBRARY,
  DA_ERROR_INTERNAL,
  DA_ERROR_NO_PORT_SPECIFIED,
  DA_ERROR_NOT_IMPLEMENTED,
  DA_ERROR_INVALID_ARGUMENT,
  DA_ERROR_VERSION_CHECK,
  DA_ERROR_NOT_SUPPORTED,
  DA_ERROR_NOT_FOUND,
  DA_ERROR_NO_SUCH_PORT,
  DA_ERROR_ALREADY_EXISTS,
};

enum { DA_API_VERSION = 1 };
/* Of a port's members, a duplex mode, a frequency, a Q and a range's step. */
enum { DA_UNSET = -1 };

typedef int da_api;
enum {
  DA_API_ALL = -1,
  DA_API_LEVELS,
  DA_API_COMPENSATION_EQ,
  DA_API_EQ,
  DA_API_SOUND_PROFILE,
  DA_API_AEC,
  DA_API_TONE_GENERATOR,
  DA_API_VEREVIZ_PROCESSING,
  DA_API_NOISE_CANCELLING,
  DA_API_WIND_NOISE_CANCELLING,
  DA_API_LOUDNESS_REFERENCE,
  DA_API_OUTPUT_LOOPBACK_MODE,
  DA_API_INPUT_LOOPBACK_MODE,
  DA_API_AMPLIFIER_GAIN,
  DA_API_PRINT_DEBUG,
  DA_API_MIXER_MODE,
  DA_API_SUPPORTED_FREQUENCY_RANGE,
  DA_API_NOISE_REFERENCE,
  DA_API_ENHANCEMENT_EQ,
  DA_API_VEREVIZ_EQ,
  DA_API_PROTECTION_EQ,
  DA_API_CROSSOVER,
  DA_API_CONNECTION_MODE,
  DA_API_SPEAKER_REFERENCE,
  DA_API_BYPASS_MODE,
  DA_API_COUNT,
};

enum { DA_API_TYPE_STANDARD, DA_API_TYPE_CUSTOM_PARAMETERS };
enum { DA_CHANNEL_LEFT, DA_CHANNEL_RIGHT, DA_CHANNEL_COUNT };
enum { DA_LEVEL_FLAT, DA_LEVEL_LAEQ_SLOW, DA_LEVEL_LAEQ_FAST, DA_LEVEL_HEADROOM, DA_LEVEL_COUNT };
enum { DA_DUPLEX_HALF, DA_DUPLEX_FULL, DA_DUPLEX_COUNT };
enum { DA_CONNECTION_MODE_INDIVIDUAL, DA_CONNECTION_MODE_COMBINED, DA_CONNECTION_MODE_NOT_SPECIFIED };
enum {
  DA_CONNECTION_MIC,
  DA_CONNECTION_HEADSET_MIC,
  DA_CONNECTION_SPEAKER,
  DA_CONNECTION_TELECOIL,
  DA_CONNECTION_HEADPHONE,
  DA_CONNECTION_LINE,
  DA_CONNECTION_DIGITAL,
  DA_CONNECTION_INTERNAL,
  DA_CONNECTION_COUNT,
};
enum { DA_SIGNALING_UNBALANCED, DA_SIGNALING_BALANCED, DA_SIGNALING_COUNT };
enum { DA_DIRECTION_INPUT, DA_DIRECTION_OUTPUT };
enum { DA_BYPASS_ALL, DA_BYPASS_COUNT };
enum {
  DA_EQ_PEAKING,
  DA_EQ_LOW_SHELF,
  DA_EQ_HIGH_SHELF,
  DA_EQ_LOW_PASS,
  DA_EQ_HIGH_PASS,
  DA_EQ_BAND_PASS,
  DA_EQ_NOTCH,
  DA_EQ_ALL_PASS,
  DA_EQ_TYPE_COUNT,
};
enum {
  DA_PROPERTY_HARDWARE_GAIN,
  DA_PROPERTY_HARDWARE_MUTE,
  DA_PROPERTY_CONNECTION_TYPE,
  DA_PROPERTY_TWO_WAY_COMMUNICATION,
  DA_PROPERTY_POE_CLASS,
  DA_PROPERTY_COUNT,
};
enum { DA_VALUE_NONE = -1, DA_VALUE_DOUBLE = 1, DA_VALUE_INT };

typedef struct da_property_notification {
  uint32_t property;  /* DA_PROPERTY_... */
  int32_t value_type; /* DA_VALUE_... */
  union {
    double real;
    int integer;
  } value;
} da_property_notification;

typedef struct da_eq_band {
  uint32_t type; /* DA_EQ_... */
  uint32_t freq; /* Hz */
  double gain;   /* dB */
  double q;      /* or DA_UNSET */
} da_eq_band;

typedef struct da_eq_parametric_filter_bank {
  da_eq_band* bands;
  size_t count;
} da_eq_parametric_filter_bank;

/* Frees the bands and the record; takes NULL. */
void da_eq_parametric_filter_bank_free(da_eq_parametric_filter_bank* bank);

const char* da_strerror(da_error code);
const char* da_strapi(da_api api);
/* Under which its settings are stored. */
const char* da_strapi_key(da_api api);
const char* da_strchannel(int channel);
const char* da_strlevel_type(int type);
const char* da_strduplex_mode(int mode);
const char* da_strconnection_mode(int mode);
const char* da_strconnection_type(int type);
const char* da_strsignaling_type(int type);
const char* da_strdirection(int direction);
const char* da_streq_parametric_type(int type);
const char* da_strproperty_type(int type);
const char* da_strpoe_class(int poe_class);
const char* da_strbypass_mode(int mode);
const char* da_strvalue_type(int type);

/* An unknown text gives DA_ERROR_NOT_FOUND and leaves the value alone. Only the first one checks its arguments. */
da_error da_string_to_duplex_mode(const char* text, int* mode);
da_error da_string_to_connection_mode(const char* text, int* mode);
da_error da_string_to_bypass_mode(const char* text, int* mode);
da_error da_string_to_poe_class(const char* text, int* poe_class);
da_error da_string_to_channel(const char* text, int* channel);

da_error da_get_api_type(da_api api, int* type);
bool da_get_api_has_settings(da_api api);
bool da_get_api_should_merge_config(da_api api);
bool da_poe_class_validate(int poe_class);

/* Closer than the tolerance. */
bool common_util_double_is_equal(double a, double b, double tolerance);
int common_util_min(int a, int b);
int common_util_max(int a, int b);
/* The larger or the smaller one, where a value below the threshold doesn't count. */
int common_util_min_max_threshold(int a, int b, int threshold, bool use_max);
/* `clamped` may be NULL. */
double common_util_clamp(bool* clamped, double min, double value, double max);

#ifdef __cplusplus
}
#endif
