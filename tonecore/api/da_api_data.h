/* One API's setting as it travels between the entry points, the store and the converters. The record owns what its
 * payload points to. Gains are in dB. */
#pragma once

#include <da_conf.h>
#include <da_vtable.h>

#ifdef __cplusplus
extern "C" {
#endif

/* A member that isn't marked as present is not saved, so that it keeps its stored value. */
typedef struct da_eq {
  da_eq_band* bands;
  size_t count;
  bool enabled;
  bool has_bands, has_enabled;
} da_eq;

enum { VEREVIZ_EQ_PARAMETRIC };

typedef struct vereviz_eq_filter_bank {
  da_eq_band* bands;
  size_t count;
  uint32_t type;
  da_double_range headroom; /* each limit may be DA_UNSET */
  bool legacy;
} vereviz_eq_filter_bank;

typedef struct da_vereviz_eq {
  pk_list* banks;
  bool enabled, legacy;
  bool has_banks, has_enabled, has_legacy;
} da_vereviz_eq;

typedef struct da_aec {
  bool enabled, has_enabled;
  double gain_limit;
  bool has_gain_limit;
  int32_t duplex; /* or DA_UNSET */
  bool has_duplex;
} da_aec;

typedef struct poe_gain_offset {
  double offset;
  bool mute;
} poe_gain_offset;

typedef struct da_amplifier {
  pk_list* poe_offsets; /* keyed by the classes' names; may be NULL */
  double gain;
} da_amplifier;

typedef struct da_mixer {
  int32_t* channels;
  double* gains;
  size_t count;
} da_mixer;

typedef struct da_frequency_range {
  int32_t low, high; /* Hz, or DA_UNSET */
} da_frequency_range;

typedef struct crossover_channel {
  double gain;
  bool invert;
  da_eq_band* bands;
  size_t count;
  double delay; /* microseconds */
} crossover_channel;

typedef struct da_crossover {
  crossover_channel* channels;
  size_t count;
} da_crossover;

typedef struct da_api_data {
  da_api api;
  union {
    bool enabled; /* the five switches */
    double gain;  /* the two references */
    int32_t connection_mode;
    da_eq eq;
    da_vereviz_eq vereviz_eq;
    da_aec aec;
    da_amplifier amplifier;
    da_mixer mixer;
    da_frequency_range supp_freq_range;
    bool speaker_ref[DA_CHANNEL_COUNT];
    da_crossover xo;
    char* sound_profile;
    pk_list* enhancement_eqs;
  };
} da_api_data;

/* With a payload of zeros. */
da_api_data da_api_data_new(da_api api);
/* Frees what the payload owns, not the record. */
da_error da_api_data_free(da_api_data* data);

/* A saver makes a new value; a loader fills an empty payload. */
typedef da_error api_conf_saver(const da_api_data* data, json_t** value);
typedef da_error api_conf_loader(json_t* value, da_api_data* data);

api_conf_saver api_conf_save_generic_enabled, api_conf_save_generic_gain, connection_mode_save, aec_save, amp_gain_save,
    eq_save, vereviz_eq_save, mixer_save, speaker_ref_save, supp_freq_range_save, sp_save, sp_enhancement_eq_save;
api_conf_loader api_conf_load_generic_enabled, api_conf_load_generic_gain, connection_mode_load, aec_load,
    amp_gain_load, eq_load, vereviz_eq_load, mixer_load, speaker_ref_load, supp_freq_range_load, xo_load, sp_load,
    sp_enhancement_eq_load;

/* For a class that has no offset of its own, or is not known yet, the one that draws the least power. */
bool amp_gain_get_poe_offset(const da_api_data* data, int32_t poe_class, poe_gain_offset* offset);
/* Shifts the gains so that they add up to 1, as amplitudes or as powers. The result is to be freed with free. */
da_error mixer_normalize(const double* gains, size_t count, bool amplitude, double** normalized);

#ifdef __cplusplus
}
#endif
