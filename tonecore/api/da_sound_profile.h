/* Sound profiles: a preset equalizer with one of the product's enhancements, which a backend knows by name.
 * Both are read from their files once; the lists, keyed by name, stay the library's. For one thread at a time. */
#pragma once

#include "da_api_data.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct sp_enhancement {
  char *name, *description;
} sp_enhancement;

typedef struct sp_sound_profile {
  char* name;
  sp_enhancement enhancement; /* its texts belong to the list of enhancements */
  da_eq_band* bands;
  size_t count;
  bool pre_installed;
} sp_sound_profile;

da_error sp_get_enhancements(pk_list** enhancements);
da_error sp_get_sound_profiles(pk_list** profiles);
da_error sp_set_sound_profile(const da_vtable* table, const da_port* port, const char* name);
/* Copies the name, the enhancement's name and the bands. */
da_error sp_add_sound_profile(const sp_sound_profile* profile, size_t max_bands);
da_error sp_remove_sound_profile(const char* name);
da_error sp_validate_enhancement_eq_list(const pk_list* eqs, size_t max_bands);
void sp_free(void);

#ifdef __cplusplus
}
#endif
