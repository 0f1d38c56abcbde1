/* libtonecore: version 1 of the DSP API. For one thread at a time.
 *
 * A setter checks its value against what the port's backend declares, hands it to the backend, stores it as the port's
 * user setting and drops that setting from the ports below, which then inherit it. A value that the backend refuses
 * is not stored. A getter gives the stored setting that holds for the port; what it allocates is the caller's, to be
 * freed with free or pk_list_free. The first call that needs a device's backends loads them and applies what is stored.
 * Gains are in dB, frequencies in Hz. */
#pragma once

#include "da_sound_profile.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct da_eq_capabilities {
  uint32_t bands;
  da_int_range freq_range;
  da_double_range gain_range, q_range;
  uint32_t types[DA_EQ_TYPE_COUNT];
} da_eq_capabilities;

/* The caller zeroes it and sets api_version. Only what belongs to a supported API is filled in. */
typedef struct da_capabilities {
  uint32_t api_version;
  uint32_t supported[DA_API_COUNT];
  uint32_t level_types[DA_LEVEL_COUNT];
  da_eq_capabilities compensation_eq, eq, enhancement_eq, protection_eq, xo_eq;
  pk_list* enhancements; /* of sp_enhancement; the library's, until da_free */
  da_eq_capabilities sound_profile_eq;
  da_int_range tone_generator_freq_range;
  da_double_range tone_generator_gain_range;
  uint32_t tone_generator_mute;
  da_double_range loudness_ref_range, amp_gain_range;
  size_t mixer_channels;
  da_double_range mixer_gain_range;
  da_int_range supp_freq_range;
  uint32_t aec_duplex[DA_DUPLEX_COUNT];
  da_double_range noise_ref_range;
  size_t vereviz_eq_banks, vereviz_eq_bands;
  da_double_range vereviz_eq_headroom_range;
  da_double_range xo_gain_range, xo_delay_range;
  uint32_t bypass_modes[DA_BYPASS_COUNT];
  size_t devices; /* all that the base port tells */
  size_t outputs, inputs, channels;
} da_capabilities;

da_error da_api_handshake(const da_port* port, da_capabilities* capabilities);
/* Deletes the user's settings of the port and of those below it, and applies what holds then. Takes DA_API_ALL. */
da_error da_api_reset(const da_port* port, da_api api);
/* Unloads everything; later calls start over. */
da_error da_free(void);

da_error da_notify_get_required_value_type(int property, int* value_type);
/* The PoE class needs no port. */
da_error da_notify_property_change(const da_port* port, const da_property_notification* notification);

/* In the equalizers' setters and getters a NULL pointer leaves that part out. */
da_error da_set_int_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled);
da_error da_get_int_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled);
da_error da_set_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled);
da_error da_get_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled);
da_error da_set_protection_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled);
da_error da_get_protection_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled);
/* A list of vereviz_eq_filter_bank. */
da_error da_set_vereviz_eq_1(const da_port* port, pk_list* const* banks, const bool* enabled, const bool* legacy);
da_error da_get_vereviz_eq_1(const da_port* port, pk_list** banks, bool* enabled, bool* legacy);
/* Not stored: a product's crossover comes from its configuration. */
da_error da_set_xo_1(const da_port* port, const crossover_channel* channels, size_t count);

/* An unknown name selects the default profile. */
da_error da_set_sound_profile_1(const da_port* port, const char* name);
da_error da_get_sound_profile_1(const da_port* port, char** name);
/* The library's own list of sp_sound_profile. */
da_error da_get_sound_profiles_1(pk_list** profiles);
da_error da_add_sound_profile_1(const da_port* port, const sp_sound_profile* profile);
da_error da_remove_sound_profile_1(const char* name);
/* A list of da_eq_parametric_filter_bank, keyed by the enhancements' names. */
da_error da_set_enhancement_eq_1(const da_port* port, pk_list* eqs);
da_error da_get_enhancement_eq_1(const da_port* port, pk_list** eqs);

/* With DA_UNSET the stored duplex mode stays; without one, full duplex is preferred. */
da_error da_set_aec_1(const da_port* port, int duplex, bool enabled);
da_error da_get_aec_1(const da_port* port, int* duplex, bool* enabled);

da_error da_set_dp_1(const da_port* port, bool enabled);
da_error da_get_dp_1(const da_port* port, bool* enabled);
da_error da_set_nc_1(const da_port* port, bool enabled);
da_error da_get_nc_1(const da_port* port, bool* enabled);
da_error da_set_wnc_1(const da_port* port, bool enabled);
da_error da_get_wnc_1(const da_port* port, bool* enabled);
da_error da_set_loopback_mode_1(const da_port* port, bool enabled);
da_error da_get_loopback_mode_1(const da_port* port, bool* enabled);
da_error da_set_mic_loopback_mode_1(const da_port* port, bool enabled);
da_error da_get_mic_loopback_mode_1(const da_port* port, bool* enabled);

da_error da_set_loudness_ref_1(const da_port* port, double gain);
da_error da_get_loudness_ref_1(const da_port* port, double* gain);
da_error da_set_noise_ref_1(const da_port* port, double gain);
da_error da_get_noise_ref_1(const da_port* port, double* gain);
/* Without the PoE class's offset, which only the backend gets. */
da_error da_set_amp_gain_1(const da_port* port, double gain);
da_error da_get_amp_gain_1(const da_port* port, double* gain);

da_error da_set_mixer_mode_1(const da_port* port, const int32_t* channels, const double* gains, size_t count);
da_error da_get_mixer_mode_1(const da_port* port, int32_t** channels, double** gains, size_t* count);
/* Negative: not given. */
da_error da_set_supp_freq_range_1(const da_port* port, int low, int high);
da_error da_get_supp_freq_range_1(const da_port* port, int* low, int* high);
da_error da_set_connection_mode_1(const da_port* port, int mode);
da_error da_set_speaker_ref_1(const da_port* port, const bool* channels, size_t count);

/* These store nothing. */
da_error da_get_levels_1(const da_port* port, int type, bool processed, double** levels, size_t* count);
da_error da_set_tone_generator_1(const da_port* port, bool enabled, bool mute, int frequency, double gain);
da_error da_set_bypass_mode_1(const da_port* port, bool enable, int mode);
da_error da_print_debug_1(const da_port* port);

#ifdef __cplusplus
}
#endif
