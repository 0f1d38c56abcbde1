// A port's sound profile, and the equalizers that come with the enhancements there.
#include "da_eq.h"
#include "da_init.h"
#include "tonecore/api/apply.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

using Bank = da_eq_parametric_filter_bank;

void free_members(Bank& bank) { std::free(bank.bands); }

da_error write_enhancement_eq(const da_vtable* table, const da_port* port, const char* enhancement) {
  List eqs;
  if (const da_error error = da_get_enhancement_eq_1(port, base::out(eqs))) return error;
  const Bank* own = find<Bank>(eqs.get(), enhancement);
  const Bank eq = own ? *own : Bank{};
  if (const da_error error = eq_write(port, table, eq.bands, eq.count, DA_EQ_BLOCK_ENHANCEMENT, 0)) return error;
  if (eq.count) report(port, "Setting %s with '%zu' bands", da_strapi(DA_API_ENHANCEMENT_EQ), eq.count);
  return DA_OK;
}

da_error set_default_profile(const da_vtable* table, const da_port* port) {
  Setting fallback(DA_API_SOUND_PROFILE);
  if (fallback.load(port, CONF_EVERYWHERE & ~CONF_USER)) {
    return fail(DA_ERROR_NOT_FOUND, "Failed to retrieve default sound profile%s", on(port).c_str());
  }
  if (const da_error error = sp_set_sound_profile(table, port, fallback.sound_profile)) {
    return fail(error, "Failed to apply default sound profile '%s': '%s'%s", fallback.sound_profile, error_text(error),
                on(port).c_str());
  }
  report(port, "Setting sound profile '%s'", fallback.sound_profile);
  erase(port, DA_API_SOUND_PROFILE);
  restore_below(port, DA_API_SOUND_PROFILE);
  return DA_OK;
}

}  // namespace

da_error sp_set_sound_profile(const da_vtable* table, const da_port* port, const char* name) {
  if (!name) return DA_ERROR_INVALID_ARGUMENT;
  if (!table) return fail(DA_ERROR_INTERNAL, "Failing call for setting sound profile '%s' since vtable is NULL", name);
  pk_list* profiles = nullptr;
  sp_get_sound_profiles(&profiles);
  const auto* profile = find<sp_sound_profile>(profiles, name);
  if (!profile) return DA_ERROR_NOT_FOUND;

  const da_error written = eq_write(port, table, profile->bands, profile->count, DA_EQ_BLOCK_SOUND_PROFILE, 0);
  if (written == DA_ERROR_NOT_SUPPORTED) {
    syslog(LOG_INFO, "Preset EQ is not supported, skipping");
  } else if (written) {
    return written;
  }
  const char* enhancement = profile->enhancement.name;
  if (!table->set_enhancement) {
    syslog(LOG_INFO, "Sound profile enhancements are not supported, skipping '%s'", enhancement);
  } else if (const da_error error = table->set_enhancement(port, enhancement)) {
    return fail(error, "Failed to apply sound profile enhancement '%s'", enhancement);
  }
  if (init_is_supported_feature(DA_API_ENHANCEMENT_EQ, table) != DA_OK) return DA_OK;
  return write_enhancement_eq(table, port, enhancement);
}

da_error sp_save(const da_api_data* data, json_t** value) {
  Json saved = object();
  if (!data->sound_profile || !set(saved, "name", data->sound_profile)) return DA_ERROR_INTERNAL;
  return hand_out(std::move(saved), value);
}

da_error sp_load(json_t* value, da_api_data* data) {
  data->sound_profile = copy_text(json_string_value(json_is_string(value) ? value : json_object_get(value, "name")));
  return data->sound_profile ? DA_OK : fail(DA_ERROR_INTERNAL, "Failed to unpack 'name'");
}

da_error sp_enhancement_eq_save(const da_api_data* data, json_t** value) {
  Json saved = object();
  for (const auto& [name, eq] : elements<Bank>(data->enhancement_eqs)) {
    Json bands;
    eq_save_to_json(eq.bands, eq.count, base::out(bands));
    if (!set(saved, name, std::move(bands))) syslog(LOG_ERR, "Failed to add enhancement EQ to JSON");
  }
  return hand_out(std::move(saved), value);
}

da_error sp_enhancement_eq_load(json_t* value, da_api_data* data) {
  OwningList<Bank, free_members> eqs;
  const char* name;
  json_t* element;
  json_object_foreach(value, name, element) {
    if (Bank eq{}; eq_parse(element, &eq.bands, &eq.count)) {
      syslog(LOG_WARNING, "Skipping enhancement EQ for enhancement '%s'", name);
    } else if (!eqs.add(name, eq)) {
      syslog(LOG_ERR, "Failed to add enhancement EQ '%s' to list, skipping", name);
    }
  }
  data->enhancement_eqs = eqs.release();
  return DA_OK;
}

da_error da_set_sound_profile_1(const da_port* port, const char* name) {
  if (!name) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = merged_table(port, DA_API_SOUND_PROFILE);
  if (!table) return table.error();
  const da_error error = sp_set_sound_profile(&*table, port, name);
  if (error == DA_ERROR_NOT_FOUND) {
    syslog(LOG_INFO, "Sound profile '%s' not found, applying default profile instead", name);
    return set_default_profile(&*table, port);
  }
  if (error) return error;
  report(port, "Setting sound profile '%s'", name);
  store(port, {.api = DA_API_SOUND_PROFILE, .sound_profile = const_cast<char*>(name)});
  return DA_OK;
}

da_error da_get_sound_profile_1(const da_port* port, char** name) {
  if (!name) return DA_ERROR_INVALID_ARGUMENT;
  Setting stored(DA_API_SOUND_PROFILE);
  if (const da_error error = stored.load(port)) return error;
  *name = std::exchange(stored.sound_profile, nullptr);
  return DA_OK;
}

da_error da_get_sound_profiles_1(pk_list** profiles) { return sp_get_sound_profiles(profiles); }

da_error da_add_sound_profile_1(const da_port* port, const sp_sound_profile* profile) {
  const auto table = table_for(port, DA_API_SOUND_PROFILE);
  return table ? sp_add_sound_profile(profile, (*table)->sound_profile_eq_bands) : table.error();
}

da_error da_remove_sound_profile_1(const char* name) { return sp_remove_sound_profile(name); }

da_error da_set_enhancement_eq_1(const da_port* port, pk_list* eqs) {
  if (!port || !eqs) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = table_for(port, DA_API_ENHANCEMENT_EQ);
  if (!table || sp_validate_enhancement_eq_list(eqs, (*table)->enhancement_eq_bands)) return DA_ERROR_NOT_SUPPORTED;
  report(port, "Setting %s list with '%zu' EQs", da_strapi(DA_API_ENHANCEMENT_EQ), pk_list_size(eqs));
  store(port, {.api = DA_API_ENHANCEMENT_EQ, .enhancement_eqs = eqs});
  if (const da_error error = apply_anew(port, DA_API_SOUND_PROFILE)) {
    syslog(LOG_WARNING, "Failed to update enhancement EQ for current sound profile: %s", error_text(error));
  } else {
    report(port, "Updated enhancement EQ for current sound profile");
  }
  return DA_OK;
}

da_error da_get_enhancement_eq_1(const da_port* port, pk_list** eqs) {
  if (!eqs) return DA_ERROR_INVALID_ARGUMENT;
  Setting stored(DA_API_ENHANCEMENT_EQ);
  if (const da_error error = stored.load(port)) return error;
  *eqs = std::exchange(stored.enhancement_eqs, nullptr);
  return DA_OK;
}
