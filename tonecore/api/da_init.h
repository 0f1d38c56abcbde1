/* The backends of the product's devices, and which of them serves an API on a port. For one thread at a time.
 * The lists are the caller's; the tables in them stay the library's, until init_free. */
#pragma once

#include <da_vtable.h>

#ifdef __cplusplus
extern "C" {
#endif

da_error init_get_number_of_devices(size_t* devices);
/* The most that any backend has. */
da_error init_get_number_of_ports(const da_port* port, int* outputs, int* inputs, int* channels);

/* Of the backends that have this port, in the product description's order. Loads the device when it is first used. */
da_error init_get_all_vtables(const da_port* port, pk_list** tables);
/* Those that offer the API and may serve it here; at most `max_count`, unless that is negative. */
da_error init_get_supported_vtables(const da_port* port, da_api api, pk_list** tables, int max_count);
da_error init_get_supported_vtable(const da_port* port, da_api api, const da_vtable** table);

/* DA_OK for yes, DA_ERROR_NOT_SUPPORTED for no. */
da_error init_is_supported_api(uint32_t version);
da_error init_is_supported_feature(da_api api, const da_vtable* table);
/* By the port's "api" entry, which can reserve an API for one backend, and disable it. */
da_error init_is_feature_available(const da_port* port, const da_vtable* table, da_api api);
da_error init_is_feature_enabled(da_api api, const da_port* port);

da_error init_free(void);

#ifdef __cplusplus
}
#endif
