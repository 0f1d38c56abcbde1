// The APIs that serve measurements, and store nothing: levels, the tone generator, the bypass.
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;

namespace {

da_error bypass(const da_port* port, const da_vtable& table, bool enable, int mode) {
  const char *mode_name = printable(da_strbypass_mode(mode)), *backend = printable(table.name);
  if (enable && !table.bypass_modes[mode]) {
    syslog(LOG_WARNING, "Backend '%s' does not support bypass mode '%s', skipping it", backend, mode_name);
    return DA_ERROR_NOT_SUPPORTED;
  }
  if (const da_error error = table.set_bypass_mode(port, enable, mode)) {
    return fail(error, "Failed to %s bypass mode '%s' in backend '%s': '%s'", enable ? "enable" : "disable", mode_name,
                backend, error_text(error));
  }
  if (enable) {
    report(port, "Setting bypass mode to 'enabled' with mode '%s' in backend '%s'", mode_name, backend);
  } else {
    report(port, "Setting bypass mode to 'disabled' in backend '%s'", backend);
  }
  return DA_OK;
}

}  // namespace

da_error da_get_levels_1(const da_port* port, int type, bool processed, double** levels, size_t* count) {
  const auto table = table_for(port, DA_API_LEVELS);
  if (!table) return table.error();
  if (!levels || !count || !da_strlevel_type(type)) return DA_ERROR_INVALID_ARGUMENT;
  if (!(*table)->level_types[type]) return DA_ERROR_NOT_SUPPORTED;
  return (*table)->get_levels(port, type, processed, levels, count);
}

da_error da_set_tone_generator_1(const da_port* port, bool enabled, bool mute, int frequency, double gain) {
  const auto table = table_for(port, DA_API_TONE_GENERATOR);
  if (!table) return table.error();
  if ((mute && !(*table)->tone_generator_mute) ||
      !da_range_int_is_included(&(*table)->tone_generator_freq_range, frequency) ||
      !da_range_double_is_included(&(*table)->tone_generator_gain_range, gain)) {
    return DA_ERROR_NOT_SUPPORTED;
  }
  return (*table)->set_tone_generator(port, enabled, mute, frequency, gain);
}

da_error da_set_bypass_mode_1(const da_port* port, bool enable, int mode) {
  if (enable && mode != DA_BYPASS_ALL) return DA_ERROR_INVALID_ARGUMENT;
  const auto tables = tables_for(port, DA_API_BYPASS_MODE);
  if (!tables) return tables.error();
  da_error result = DA_OK;
  for (const da_vtable* table : *tables) {
    if (const da_error error = bypass(port, *table, enable, mode)) result = error;
  }
  return result;
}
