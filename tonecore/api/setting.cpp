#include "tonecore/api/setting.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

#include "da_settings.h"
#include "tonecore/api/apis.h"
#include "tonecore/api/apply.h"
#include "tonecore/api/tables.h"

using jansson_support::Json;

static_assert(sizeof(da_api_data) == 40 && sizeof(da_capabilities) == 1344 && sizeof(crossover_channel) == 40);

namespace tonecore {
namespace {

std::vector<UserSetting> erase_below(const da_port* port, da_api api) {
  std::vector<UserSetting> erased;
  for (const da_port& lower : ports_below(*port).value_or(std::vector<da_port>())) {
    std::ranges::move(erase(&lower, api), std::back_inserter(erased));
  }
  return erased;
}

}  // namespace

da_error Setting::load(const da_port* port, unsigned flags, unsigned* found) {
  return api_conf_load(port, this, row_of(api).load, flags, found);
}

da_error Setting::load_under(const da_port* port, const da_api_data& given) {
  Setting stored(api);
  if (const da_error error = stored.load(port)) return error;
  return api_data_update_missing(&given, &stored, this, row_of(api).save, row_of(api).load);
}

void store(const da_port* port, const da_api_data& setting) {
  api_conf_save(port, &setting, row_of(setting.api).save);
  erase_below(port, setting.api);
  restore_below(port, setting.api);
}

void store_given_parts(const da_port* port, const da_api_data& setting) {
  if (api_conf_update(port, &setting, row_of(setting.api).save, row_of(setting.api).load)) {
    syslog(LOG_ERR, "Failed to save configuration for '%s'", name_of(setting.api));
  } else {
    erase_below(port, setting.api);
  }
  restore_below(port, setting.api);
}

std::vector<UserSetting> erase(const da_port* port, da_api api) {
  auto erased = erase_below(port, api);
  json_t* value = nullptr;
  if (conf_read_key_value(port, da_strapi_key(api), &value, CONF_USER, nullptr) == DA_OK) {
    erased.push_back({*port, jansson_support::share(value)});
    conf_update_key_value(port, da_strapi_key(api), nullptr);
  }
  return erased;
}

void put_back(const std::vector<UserSetting>& erased, da_api api) {
  for (const auto& [port, value] : erased) conf_update_key_value(&port, da_strapi_key(api), value.get());
}

void report(const da_port* port, const char* format, ...) {
  if (!port_util_is_logging_enabled()) return;
  char text[512];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  syslog(LOG_INFO, "%s%s", text, on(port).c_str());
}

da_error fail(da_error code, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
  return code;
}

}  // namespace tonecore

using namespace tonecore;

da_api_data da_api_data_new(da_api api) {
  if (!is_api(api)) syslog(LOG_ERR, "Initializing API data with an invalid API '%d'", api);
  da_api_data data;
  std::memset(&data, 0, sizeof data);
  data.api = api;
  return data;
}

da_error da_api_data_free(da_api_data* data) {
  if (!data || !is_api(data->api)) return DA_ERROR_INVALID_ARGUMENT;
  if (const auto release = row_of(data->api).release) release(*data);
  return DA_OK;
}

da_error api_conf_save(const da_port* port, const da_api_data* data, api_conf_saver* saver) {
  if (!port || !data || !is_api(data->api)) {
    return fail(DA_ERROR_INVALID_ARGUMENT, "Invalid input arguments for saving API configuration");
  }
  Json value;
  if (const da_error error = saver ? saver(data, base::out(value)) : DA_OK) {
    return fail(error, "Failed to save API configuration for '%s': '%s'", name_of(data->api), error_text(error));
  }
  conf_update_key_value(port, da_strapi_key(data->api), value.get());
  return DA_OK;
}

da_error api_conf_load(const da_port* port, da_api_data* data, api_conf_loader* loader, unsigned flags,
                       unsigned* found) {
  if (!port || !data || !loader || !is_api(data->api)) {
    return fail(DA_ERROR_INVALID_ARGUMENT, "Invalid input arguments for loading API configuration");
  }
  if (da_get_api_should_merge_config(data->api)) flags |= CONF_MERGE;
  json_t* value = nullptr;
  if (const da_error error = conf_read_key_value(port, da_strapi_key(data->api), &value, flags, found)) {
    if (error == DA_ERROR_NOT_FOUND) return error;
    return fail(DA_ERROR_NOT_FOUND, "Failed to load API configuration from file system: '%s'", error_text(error));
  }
  const Json owned(flags & CONF_MERGE ? value : nullptr);
  const da_error error = loader(value, data);
  return error ? fail(error, "Failed to load API configuration for '%s'", name_of(data->api)) : DA_OK;
}

da_error api_conf_update(const da_port* port, const da_api_data* data, api_conf_saver* saver, api_conf_loader* loader) {
  if (!port || !data || !saver || !loader || !is_api(data->api)) return DA_ERROR_INVALID_ARGUMENT;
  Setting own(data->api), updated(data->api);
  if (const da_error error = api_conf_load(port, &own, loader, CONF_USER, nullptr);
      error && error != DA_ERROR_NOT_FOUND) {
    return fail(error, "Failed to load API configuration, can't save user settings");
  }
  if (const da_error error = api_data_update_missing(data, &own, &updated, saver, loader)) {
    return fail(error, "Failed to update user settings for '%s'", name_of(data->api));
  }
  const da_error error = api_conf_save(port, &updated, saver);
  return error ? fail(error, "Failed to save user settings for '%s'", name_of(data->api)) : DA_OK;
}

da_error api_data_update_missing(const da_api_data* data, const da_api_data* base, da_api_data* result,
                                 api_conf_saver* saver, api_conf_loader* loader) {
  if (!data || !base || !result || !saver || !loader) return DA_ERROR_INVALID_ARGUMENT;
  const char* name = name_of(data->api);
  Json value, below;
  if (const da_error error = saver(data, base::out(value))) {
    return fail(error, "Failed to save original API data to JSON for API '%s'", name);
  }
  if (const da_error error = saver(base, base::out(below))) {
    return fail(error, "Failed to save new API data to JSON for API '%s'", name);
  }
  if (!value) value = jansson_support::object();  // nothing was given
  if (json_is_object(below.get()) && json_object_update_missing(value.get(), below.get())) {
    return fail(DA_ERROR_INTERNAL, "Failed to update API data for API '%s'", name);
  }
  const da_error error = loader(value.get(), result);
  return error ? fail(error, "Failed to load updated JSON for API '%s'", name) : DA_OK;
}
