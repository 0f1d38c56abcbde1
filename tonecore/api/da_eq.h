/* Lists of parametric bands: their JSON form, their limits, and their way to a backend. */
#pragma once

#include "da_api_data.h"

#ifdef __cplusplus
extern "C" {
#endif

/* {"type": "parametric", "bands": [...]}. The bands are to be freed with free. */
da_error eq_parse(json_t* value, da_eq_band** bands, size_t* count);
/* Leaves out a band that can't be written. */
da_error eq_save_to_json(const da_eq_band* bands, size_t count, json_t** value);
bool eq_validate(const da_eq_band* bands, size_t count, size_t max_bands);

/* Writes the whole block: the rest of it passes everything. A list that is refused leaves the backend untouched. A band
 * that the backend refuses gives DA_ERROR_INTERNAL, after the others have been written. */
da_error eq_write(const da_port* port, const da_vtable* table, const da_eq_band* bands, size_t count, da_eq_block block,
                  size_t bank);
/* Writes all of the backend's banks; with `legacy`, only those that are marked so filter. */
da_error vereviz_eq_set(const da_port* port, const da_vtable* table, const pk_list* banks, bool enabled, bool legacy);

#ifdef __cplusplus
}
#endif
