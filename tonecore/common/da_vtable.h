/* The contract between libtonecore and a backend, the library /lib/libtonecore_<name>.so.0.0 that does the work.
 * A count of 0 or a NULL function is something that the backend doesn't offer on that port. */
#pragma once

#include "da_port.h"
#include "da_range.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Which equalizer a band belongs to. */
typedef int da_eq_block;
enum {
  DA_EQ_BLOCK_COMPENSATION,
  DA_EQ_BLOCK_AUX,
  DA_EQ_BLOCK_SOUND_PROFILE,
  DA_EQ_BLOCK_ENHANCEMENT,
  DA_EQ_BLOCK_VEREVIZ,
  DA_EQ_BLOCK_PROTECTION,
  DA_EQ_BLOCK_CROSSOVER,
};

typedef struct da_amp_gain {
  double gain; /* dB */
  bool mute;
} da_amp_gain;

/* Gains are in dB, frequencies and rates in Hz. */
typedef struct da_vtable {
  const char* magic;
  const char* name;
  uint32_t api_version;
  size_t num_outputs, num_inputs, num_channels;
  /* Once for each device; `device` is the product description's text, or NULL. */
  da_error (*init)(const da_port* port, const char* device);
  /* When the device's stored settings have been applied. */
  da_error (*post_init)(void);

  /* b0, b1, b2, a1, a2 */
  da_error (*eq_write_band)(const da_port* port, da_eq_block block, size_t bank, size_t band,
                            const double* coefficients);
  int sample_rate;
  size_t compensation_eq_bands, sound_profile_eq_bands, eq_bands, enhancement_eq_bands;
  size_t vereviz_eq_bands; /* in each bank */
  size_t protection_eq_bands, xo_eq_bands;
  da_error (*set_enhancement)(const da_port* port, const char* name);

  /* The array is the caller's, to be freed with free. */
  da_error (*get_levels)(const da_port* port, int type, bool processed, double** levels, size_t* count);
  uint32_t level_types[DA_LEVEL_COUNT];

  da_error (*set_aec_half_duplex)(const da_port* port, bool enabled, double gain_limit);
  da_error (*set_aec_full_duplex)(const da_port* port, bool enabled, double gain_limit);

  da_error (*set_tone_generator)(const da_port* port, bool enabled, bool mute, int frequency, double gain);
  da_int_range tone_generator_freq_range;
  da_double_range tone_generator_gain_range;
  uint32_t tone_generator_mute;

  da_error (*set_dp)(const da_port* port, bool enabled);
  da_error (*set_nc)(const da_port* port, bool enabled);
  da_error (*set_wnc)(const da_port* port, bool enabled);
  da_error (*set_loudness_ref)(const da_port* port, double gain);
  da_double_range loudness_ref_range;
  da_error (*set_loopback_mode)(const da_port* port, bool enabled);
  da_error (*set_mic_loopback_mode)(const da_port* port, bool enabled);
  da_error (*set_amp_gain)(const da_port* port, const da_amp_gain* gain);
  da_double_range amp_gain_range;

  size_t xo_channels;
  da_error (*set_xo_gain)(const da_port* port, bool inverted, double gain);
  da_double_range xo_gain_range;
  da_error (*set_xo_delay)(const da_port* port, int samples, double microseconds);
  int xo_sample_rate;
  da_double_range xo_delay_range; /* microseconds */

  da_error (*print_debug)(const da_port* port);

  /* As amplitudes, the gains add up to 1. */
  da_error (*set_mixer_mode)(const da_port* port, const int32_t* channels, const double* gains, size_t count);
  size_t mixer_channels;
  da_double_range mixer_gain_range;

  /* Either may be negative: not given. */
  da_error (*set_supp_freq_range)(const da_port* port, int low, int high);
  da_int_range supp_freq_range;
  da_error (*set_noise_ref)(const da_port* port, double gain);
  da_double_range noise_ref_range;
  da_double_range vereviz_eq_headroom_range;
  size_t vereviz_eq_banks;
  da_error (*set_connection_mode)(const da_port* port, int mode);
  da_error (*set_speaker_ref)(const da_port* port, const bool* channels, size_t count);
  size_t speaker_ref_channels;
  da_error (*set_bypass_mode)(const da_port* port, bool enable, int mode);
  bool bypass_modes[8];

  void (*deinit)(void);
  da_error (*notify[DA_PROPERTY_COUNT])(const da_port* port, const da_property_notification* notification);
} da_vtable;

/* An empty table with this library's magic and version. */
void da_init_vtable(da_vtable* table);

/* What a backend exports: starts from da_init_vtable, and fills in what it offers on this port. 0 for success. */
int da_vtable_export(const da_port* port, da_vtable* table);

#ifdef __cplusplus
}
#endif
