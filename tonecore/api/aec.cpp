// Echo cancelling.
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;
using namespace jansson_support;

da_error aec_save(const da_api_data* data, json_t** value) {
  const da_aec& aec = data->aec;
  Json saved = object();
  if (aec.has_enabled) set(saved, "enabled", aec.enabled);
  if (aec.has_duplex && aec.duplex != DA_UNSET) {
    const char* name = da_strduplex_mode(aec.duplex);
    if (!name || !set(saved, "duplex", name)) return fail(DA_ERROR_INTERNAL, "Failed to add AEC duplex key");
  }
  if (aec.has_gain_limit) {
    Json limit = object();
    if (!set(limit, "gain", aec.gain_limit)) return fail(DA_ERROR_INTERNAL, "Failed to add AEC limit gain key");
    set(saved, "limit", std::move(limit));
  }
  return hand_out(std::move(saved), value);
}

da_error aec_load(json_t* value, da_api_data* data) {
  da_aec& aec = data->aec;
  take(json_is_boolean(value) ? read<bool>(value) : member<bool>(value, "enabled"), aec.enabled, aec.has_enabled);
  take(member<double>(json_object_get(value, "limit"), "gain"), aec.gain_limit, aec.has_gain_limit);
  aec.duplex = DA_UNSET;
  if (const auto name = member<std::string>(value, "duplex")) {
    aec.has_duplex = da_string_to_duplex_mode(name->c_str(), &aec.duplex) == DA_OK;
    if (!aec.has_duplex) syslog(LOG_WARNING, "Failed to convert duplex mode string '%s'", name->c_str());
  }
  return DA_OK;
}

da_error da_set_aec_1(const da_port* port, int duplex, bool enabled) {
  if (!port) return DA_ERROR_INVALID_ARGUMENT;
  if (duplex != DA_UNSET && !da_strduplex_mode(duplex)) {
    syslog(LOG_WARNING, "Invalid duplex mode received ('%d')", duplex);
    return DA_ERROR_INVALID_ARGUMENT;
  }
  const auto table = merged_table(port, DA_API_AEC);
  if (!table) return table.error();
  const da_api_data given{.api = DA_API_AEC,
                          .aec{.enabled = enabled, .has_enabled = true, .duplex = duplex, .has_duplex = true}};
  Setting whole(DA_API_AEC);
  if (const da_error error = whole.load_under(port, given)) return error;
  const da_aec& aec = whole.aec;

  auto chosen = table->set_aec_full_duplex, other = table->set_aec_half_duplex;
  if (aec.duplex == DA_DUPLEX_HALF || (aec.duplex == DA_UNSET && !chosen)) std::swap(chosen, other);
  if (!chosen) return DA_ERROR_NOT_SUPPORTED;
  if (other && other(port, false, aec.gain_limit)) {
    syslog(LOG_WARNING, "Failed to disable the current AEC functionality");
  }
  if (const da_error error = chosen(port, aec.enabled, aec.gain_limit)) return error;
  report(port, "Setting AEC to '%s' (duplex: '%s') (gain limit: %.2lf dB)", enabled_disabled(aec.enabled),
         aec.duplex == DA_UNSET ? "not specified" : da_strduplex_mode(aec.duplex), aec.gain_limit);
  store_given_parts(port, given);
  return DA_OK;
}

da_error da_get_aec_1(const da_port* port, int* duplex, bool* enabled) {
  if (!duplex || !enabled) return DA_ERROR_INVALID_ARGUMENT;
  Setting stored(DA_API_AEC);
  if (const da_error error = stored.load(port)) return error;
  *duplex = stored.aec.duplex;
  *enabled = stored.aec.enabled;
  return DA_OK;
}
