// The APIs whose setting is one flag, one gain or one mode.
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

using SetSwitch = decltype(&da_vtable::set_dp);
using SetGain = decltype(&da_vtable::set_noise_ref);

da_error set_switch(const da_port* port, da_api api, SetSwitch backend, const char* name, bool enabled) {
  const auto table = table_for(port, api);
  if (!table) return table.error();
  if (const da_error error = (*table->*backend)(port, enabled)) return error;
  report(port, "Setting %s to '%s'", name, enabled_disabled(enabled));
  store(port, {.api = api, .enabled = enabled});
  return DA_OK;
}

da_error set_reference(const da_port* port, da_api api, SetGain backend, da_double_range da_vtable::*range,
                       const char* name, double gain) {
  const auto table = table_for(port, api);
  if (!table) return table.error();
  if (!da_range_double_is_included(&(*table->*range), gain)) return DA_ERROR_NOT_SUPPORTED;
  if (const da_error error = (*table->*backend)(port, gain)) return error;
  report(port, "Setting %s reference to '%.2lf' dB", name, gain);
  store(port, {.api = api, .gain = gain});
  return DA_OK;
}

da_error get(const da_port* port, da_api api, bool* enabled) {
  Setting stored(api);
  if (const da_error error = stored.load(port)) return error;
  *enabled = stored.enabled;
  return DA_OK;
}

da_error get(const da_port* port, da_api api, double* gain) {
  Setting stored(api);
  if (const da_error error = stored.load(port)) return error;
  *gain = stored.gain;
  return DA_OK;
}

template <class T>
da_error save_single(const char* key, T single, json_t** value) {
  Json saved = object();
  if (!set(saved, key, single)) return fail(DA_ERROR_INTERNAL, "Failed to pack JSON key '%s'", key);
  return hand_out(std::move(saved), value);
}

// The bare value is its short form.
template <class T>
da_error load_single(json_t* value, const char* key, T& single) {
  const auto found = json_is_object(value) ? member<T>(value, key) : read<T>(value);
  if (!found) return DA_ERROR_INTERNAL;
  single = *found;
  return DA_OK;
}

}  // namespace

da_error api_conf_save_generic_enabled(const da_api_data* data, json_t** value) {
  return save_single("enabled", data->enabled, value);
}
da_error api_conf_load_generic_enabled(json_t* value, da_api_data* data) {
  return load_single(value, "enabled", data->enabled);
}
da_error api_conf_save_generic_gain(const da_api_data* data, json_t** value) {
  return save_single("gain", data->gain, value);
}
da_error api_conf_load_generic_gain(json_t* value, da_api_data* data) { return load_single(value, "gain", data->gain); }

da_error connection_mode_save(const da_api_data* data, json_t** value) {
  const char* name = da_strconnection_mode(data->connection_mode);
  return name ? save_single("mode", name, value) : DA_ERROR_INVALID_ARGUMENT;
}

da_error connection_mode_load(json_t* value, da_api_data* data) {
  data->connection_mode = DA_CONNECTION_MODE_NOT_SPECIFIED;
  if (std::string name; load_single(value, "mode", name)) {
    syslog(LOG_ERR, "Failed to unpack '%s'", "ConnectionMode");
  } else if (da_string_to_connection_mode(name.c_str(), &data->connection_mode)) {
    syslog(LOG_ERR, "Failed to convert connection mode '%s', using not specified", name.c_str());
  }
  return DA_OK;
}

da_error da_set_dp_1(const da_port* port, bool enabled) {
  return set_switch(port, DA_API_VEREVIZ_PROCESSING, &da_vtable::set_dp, "dynamic processing", enabled);
}
da_error da_set_nc_1(const da_port* port, bool enabled) {
  return set_switch(port, DA_API_NOISE_CANCELLING, &da_vtable::set_nc, "noise cancelling", enabled);
}
da_error da_set_wnc_1(const da_port* port, bool enabled) {
  return set_switch(port, DA_API_WIND_NOISE_CANCELLING, &da_vtable::set_wnc, "wind noise cancelling", enabled);
}
da_error da_set_loopback_mode_1(const da_port* port, bool enabled) {
  return set_switch(port, DA_API_OUTPUT_LOOPBACK_MODE, &da_vtable::set_loopback_mode, "output loopback mode", enabled);
}
da_error da_set_mic_loopback_mode_1(const da_port* port, bool enabled) {
  return set_switch(port, DA_API_INPUT_LOOPBACK_MODE, &da_vtable::set_mic_loopback_mode, "input loopback mode",
                    enabled);
}
da_error da_set_loudness_ref_1(const da_port* port, double gain) {
  return set_reference(port, DA_API_LOUDNESS_REFERENCE, &da_vtable::set_loudness_ref, &da_vtable::loudness_ref_range,
                       "loudness", gain);
}
da_error da_set_noise_ref_1(const da_port* port, double gain) {
  return set_reference(port, DA_API_NOISE_REFERENCE, &da_vtable::set_noise_ref, &da_vtable::noise_ref_range, "noise",
                       gain);
}

da_error da_set_connection_mode_1(const da_port* port, int mode) {
  if (!da_strconnection_mode(mode)) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = table_for(port, DA_API_CONNECTION_MODE);
  if (!table) return table.error();
  if (const da_error error = (*table)->set_connection_mode(port, mode)) return error;
  report(port, "Setting connection mode to '%s'", da_strconnection_mode(mode));
  store(port, {.api = DA_API_CONNECTION_MODE, .connection_mode = mode});
  return DA_OK;
}

da_error da_get_dp_1(const da_port* port, bool* enabled) { return get(port, DA_API_VEREVIZ_PROCESSING, enabled); }
da_error da_get_nc_1(const da_port* port, bool* enabled) { return get(port, DA_API_NOISE_CANCELLING, enabled); }
da_error da_get_wnc_1(const da_port* port, bool* enabled) { return get(port, DA_API_WIND_NOISE_CANCELLING, enabled); }
da_error da_get_loopback_mode_1(const da_port* port, bool* enabled) {
  return get(port, DA_API_OUTPUT_LOOPBACK_MODE, enabled);
}
da_error da_get_mic_loopback_mode_1(const da_port* port, bool* enabled) {
  return get(port, DA_API_INPUT_LOOPBACK_MODE, enabled);
}
da_error da_get_loudness_ref_1(const da_port* port, double* gain) { return get(port, DA_API_LOUDNESS_REFERENCE, gain); }
da_error da_get_noise_ref_1(const da_port* port, double* gain) { return get(port, DA_API_NOISE_REFERENCE, gain); }
