#include "tonecore/api/apply.h"

#include <map>
#include <ranges>

#include "base/at_end.h"
#include "da_init.h"
#include "tonecore/api/apis.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

namespace tonecore {
namespace {

// What becomes of a value that the port only inherits.
enum class Inherited { Skipped, AppliedUnlessCarriedAbove, Applied };

Inherited forced(bool force) { return force ? Inherited::AppliedUnlessCarriedAbove : Inherited::Skipped; }

auto selected(da_api api) {
  return api == DA_API_ALL ? std::views::iota(0, +DA_API_COUNT) : std::views::iota(api, api + 1);
}

bool is_selection(da_api api) { return api == DA_API_ALL || is_api(api); }

da_error dispatch(const da_port* port, da_api api, bool inherited_too, unsigned flags, unsigned& found) {
  const auto set = row_of(api).apply;
  if (!set) return DA_OK;
  Setting stored(api);
  if (const da_error error = stored.load(port, flags, &found)) return error;
  if (!inherited_too && !(found & CONF_AT_PORT)) return DA_OK;

  const base::AtEnd restore([was = port_util_is_logging_enabled()] { port_util_set_logging(was); });
  port_util_set_logging(found & (CONF_USER | CONF_PRODUCT));
  const da_error error = set(port, stored);
  if (error) syslog(LOG_WARNING, "Failed to apply '%s' with error '%s'", name_of(api), error_text(error));
  return error;
}

bool has_stored_value(const da_port* port, da_api api) {
  json_t* value = nullptr;
  return conf_read_key_value(port, da_strapi_key(api), &value, CONF_EVERYWHERE, nullptr) == DA_OK;
}

bool has_own_enhancement_eq(const da_port* port, unsigned flags) {
  jansson_support::Json value;
  unsigned found = 0;
  conf_read_key_value(port, da_strapi_key(DA_API_ENHANCEMENT_EQ), base::out(value), flags | CONF_MERGE, &found);
  return found & CONF_AT_PORT;
}

da_error apply_one(const da_port* port, da_api api, Inherited inherited, unsigned flags) {
  if (!table_for(port, api)) return DA_ERROR_NOT_SUPPORTED;
  if (da_get_api_has_settings(api) && !has_stored_value(port, api)) {
    if (port_util_is_logging_enabled()) {
      syslog(LOG_ERR, "No default settings available for API '%s', but it's marked as supported%s", name_of(api),
             on(port).c_str());
    }
    return DA_ERROR_INTERNAL;
  }
  // An enhancement EQ reaches the backend only with a profile, also with an inherited one.
  if (api == DA_API_SOUND_PROFILE && has_own_enhancement_eq(port, flags)) inherited = Inherited::Applied;
  da_port higher;
  const bool inherited_too = inherited == Inherited::AppliedUnlessCarriedAbove
                                 ? !da_port_level_up(port, &higher) || !table_for(&higher, api)
                                 : inherited == Inherited::Applied;
  unsigned found = 0;
  da_error error = dispatch(port, api, inherited_too, flags, found);
  if (!error || !(found & CONF_USER)) return error;

  syslog(LOG_INFO, "Applying the default configuration for '%s' instead", name_of(api));
  error = dispatch(port, api, inherited_too, flags & ~CONF_USER, found);
  if (error)
    syslog(LOG_WARNING, "Failed to apply default configuration for '%s': '%s'", name_of(api), error_text(error));
  return error;
}

da_error apply(const da_port* port, da_api api, Inherited inherited, unsigned flags) {
  if (!port || !is_selection(api)) return DA_ERROR_INVALID_ARGUMENT;
  // Applications nest: the first one on a device loads it, which applies all of its settings.
  const base::AtEnd restore([was = conf_set_ignore_writes(true)] { conf_set_ignore_writes(was); });
  if (api != DA_API_ALL) return apply_one(port, api, inherited, flags);
  for (const da_api each : selected(api)) apply_one(port, each, inherited, flags);
  return DA_OK;
}

// Goes on after a failure, and gives back the last one.
da_error apply_below(const da_port* port, da_api api, Inherited inherited, unsigned flags) {
  const auto below = ports_below(*port);
  if (!below) return below.error();
  da_error result = DA_OK;
  for (const da_port& lower : *below) {
    for (const auto step : {apply, apply_below}) {
      const da_error error = step(&lower, api, inherited, flags);
      if (!error || error == DA_ERROR_NOT_SUPPORTED) continue;
      result = error;
      if (port_util_is_logging_enabled()) {
        syslog(LOG_WARNING, "Failed to set defaults for API '%s'%s", name_of(api), on(&lower).c_str());
      }
    }
  }
  return result;
}

// For callers outside, to whom a port that fails is only logged.
da_error load_below(const da_port* port, da_api api, bool force, unsigned flags) {
  if (!port || !is_selection(api)) return DA_ERROR_INVALID_ARGUMENT;
  if (!counts_of(port)) return DA_ERROR_INTERNAL;
  apply_below(port, api, forced(force), flags);
  return DA_OK;
}

}  // namespace

da_error apply_anew(const da_port* port, da_api api) {
  const da_error error = apply(port, api, Inherited::Applied, CONF_EVERYWHERE);
  // Where this port doesn't carry the API, those below may.
  if (error && error != DA_ERROR_NOT_SUPPORTED) return error;
  const da_error below = apply_below(port, api, Inherited::AppliedUnlessCarriedAbove, CONF_EVERYWHERE);
  return below ? below : error;
}

void restore_below(const da_port* port, da_api api) {
  const bool applying = conf_set_ignore_writes(true);
  if (!applying) apply_below(port, api, Inherited::Skipped, CONF_EVERYWHERE);
  conf_set_ignore_writes(applying);
}

}  // namespace tonecore

using namespace tonecore;

da_error defaults_set_api_1(const da_port* port, da_api api, bool force, unsigned flags) {
  return apply(port, api, forced(force), flags);
}

da_error defaults_set_io_1(const da_port* port, da_api api, bool force, unsigned flags) {
  return load_below(port, api, force, flags);
}

da_error defaults_set_device_1(const da_port* port, da_api api, bool force, unsigned flags) {
  if (!port) return DA_ERROR_INVALID_ARGUMENT;
  const da_port device = da_port_device(port->device);
  return load_below(&device, api, force, flags);
}

da_error defaults_set_all_devices_1(da_api api, bool force, unsigned flags) {
  std::size_t devices = 0;
  if (init_get_number_of_devices(&devices)) return fail(DA_ERROR_INTERNAL, "Failed to get number of devices");
  da_error result = DA_OK;
  for (int index = 0; std::cmp_less(index, devices); ++index) {
    const da_port device = da_port_device(index);
    if (const da_error error = defaults_set_device_1(&device, api, force, flags)) {
      result = fail(error, "Failed to configure API %s: %s", name_of(api), error_text(error));
    }
  }
  return result;
}

da_error defaults_load(const da_port* port, int kind, const char* backend) {
  constexpr struct {
    const char* word;
    unsigned flags;
  } kinds[]{{"all", CONF_EVERYWHERE}, {"default", CONF_DEFAULTS | CONF_WALK_UP}, {"non-default", CONF_EVERYWHERE}};
  if (kind < 0 || kind >= std::ssize(kinds)) {
    return fail(DA_ERROR_INVALID_ARGUMENT, "Unknown settings when loading defaults");
  }
  const auto [word, flags] = kinds[kind];
  syslog(LOG_INFO, "Applying %s API settings for backend '%s'%s", word, backend ? backend : "all backends",
         on(port).c_str());
  defaults_set_api_1(port, DA_API_ALL, true, flags);
  return defaults_set_device_1(port, DA_API_ALL, true, flags);
}

da_error da_api_reset(const da_port* port, da_api api) {
  if (api == DA_API_COUNT) return DA_ERROR_NOT_SUPPORTED;
  if (!port || !is_selection(api)) return DA_ERROR_INVALID_ARGUMENT;
  std::map<da_api, std::vector<UserSetting>> erased;
  for (const da_api each : selected(api)) {
    if (auto settings = erase(port, each); !settings.empty()) erased[each] = std::move(settings);
  }
  if (erased.empty()) return DA_OK;
  report(port, "Setting default values for API '%s'", name_of(api));
  da_error result = DA_OK;
  for (const auto& [each, settings] : erased) {
    // An enhancement EQ reaches the backend only with a profile.
    const da_api applied = each == DA_API_ENHANCEMENT_EQ ? DA_API_SOUND_PROFILE : each;
    const da_error error = apply_anew(port, applied);
    if (!error || error == DA_ERROR_NOT_SUPPORTED) continue;
    put_back(settings, each);   // so that the reset can be repeated
    apply_anew(port, applied);  // some ports may have taken the default
    result = error;
  }
  return result;
}
