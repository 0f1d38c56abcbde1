/* Settings on their way into the store, and from there to the backends. For one thread at a time.
 * `flags` are those of conf_read_key_value. */
#pragma once

#include "da_api_data.h"

#ifdef __cplusplus
extern "C" {
#endif

/* To the port's user level; without a saver the setting is deleted. Only the conversion can fail. */
da_error api_conf_save(const da_port* port, const da_api_data* data, api_conf_saver* saver);
da_error api_conf_load(const da_port* port, da_api_data* data, api_conf_loader* loader, unsigned flags,
                       unsigned* found);
/* Lays what is present in `data` over the port's own user setting. */
da_error api_conf_update(const da_port* port, const da_api_data* data, api_conf_saver* saver, api_conf_loader* loader);
/* Fills the empty `result` with `data`, and from `base` what that lacks. */
da_error api_data_update_missing(const da_api_data* data, const da_api_data* base, da_api_data* result,
                                 api_conf_saver* saver, api_conf_loader* loader);

/* Hands what is stored to the backends, and stores nothing. Takes DA_API_ALL. A value that the port inherits is left to
 * the higher port, unless `force` is set and that port can't carry the API. */
da_error defaults_set_api_1(const da_port* port, da_api api, bool force, unsigned flags);
/* The same for all ports below an output or input, below a device, and below every device. */
da_error defaults_set_io_1(const da_port* port, da_api api, bool force, unsigned flags);
da_error defaults_set_device_1(const da_port* port, da_api api, bool force, unsigned flags);
da_error defaults_set_all_devices_1(da_api api, bool force, unsigned flags);

enum { DEFAULTS_ALL, DEFAULTS_DEFAULT, DEFAULTS_NON_DEFAULT };
/* All APIs on a device and below it. The backend's name, or NULL, is only for the log. */
da_error defaults_load(const da_port* port, int kind, const char* backend);

#ifdef __cplusplus
}
#endif
