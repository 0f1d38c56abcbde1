// The three equalizers that are one list of bands and a switch.
#include "tonecore/api/bands.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

struct Equalizer {
  da_api api;
  da_eq_block block;
  const char* name;
};
constexpr Equalizer compensation{DA_API_COMPENSATION_EQ, DA_EQ_BLOCK_COMPENSATION, "pre-installed"};
constexpr Equalizer aux{DA_API_EQ, DA_EQ_BLOCK_AUX, "AUX"};
constexpr Equalizer protection{DA_API_PROTECTION_EQ, DA_EQ_BLOCK_PROTECTION, "protection"};

da_error set_equalizer(const Equalizer& equalizer, const da_port* port, da_eq_band* const* bands, size_t count,
                       const bool* enabled) {
  if (bands && ((*bands == nullptr) != (count == 0) || !have_json_form({*bands, count}))) {
    return DA_ERROR_INVALID_ARGUMENT;
  }
  const auto table = table_for(port, equalizer.api);
  if (!table) return table.error();
  da_api_data given{.api = equalizer.api, .eq{.count = bands ? count : 0}};
  take(bands, given.eq.bands, given.eq.has_bands);
  take(enabled, given.eq.enabled, given.eq.has_enabled);
  Setting whole(equalizer.api);
  if (const da_error error = whole.load_under(port, given)) return error;

  const da_eq& eq = whole.eq;
  if (const da_error error = eq_write(port, *table, eq.bands, eq.enabled ? eq.count : 0, equalizer.block, 0)) {
    return error;
  }
  if (eq.count) {
    report(port, "Setting %s EQ with '%zu' bands (enabled: '%s')", equalizer.name, eq.count, yes_no(eq.enabled));
  } else {
    report(port, "Setting %s EQ with no bands - bypassing (enabled: '%s')", equalizer.name, yes_no(eq.enabled));
  }
  store_given_parts(port, given);
  return DA_OK;
}

da_error get_equalizer(const Equalizer& equalizer, const da_port* port, da_eq_band** bands, size_t* count,
                       bool* enabled) {
  Setting stored(equalizer.api);
  if (const da_error error = stored.load(port)) return error;
  if (bands) *bands = std::exchange(stored.eq.bands, nullptr);
  if (count) *count = stored.eq.count;
  if (enabled) *enabled = stored.eq.enabled;
  return DA_OK;
}

}  // namespace

da_error eq_load(json_t* value, da_api_data* data) {
  da_eq& eq = data->eq;
  eq.has_bands = eq_parse(value, &eq.bands, &eq.count) == DA_OK;
  take(member<bool>(value, "enabled"), eq.enabled, eq.has_enabled);
  return DA_OK;
}

da_error eq_save(const da_api_data* data, json_t** value) {
  const da_eq& eq = data->eq;
  Json saved = object();
  if (const da_error error = eq.has_bands ? eq_save_to_json(eq.bands, eq.count, base::out(saved)) : DA_OK) return error;
  if (eq.has_enabled) set(saved, "enabled", eq.enabled);
  return hand_out(std::move(saved), value);
}

da_error da_set_int_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled) {
  return set_equalizer(compensation, port, bands, count, enabled);
}
da_error da_set_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled) {
  return set_equalizer(aux, port, bands, count, enabled);
}
da_error da_set_protection_eq_1(const da_port* port, da_eq_band* const* bands, size_t count, const bool* enabled) {
  return set_equalizer(protection, port, bands, count, enabled);
}

da_error da_get_int_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled) {
  return get_equalizer(compensation, port, bands, count, enabled);
}
da_error da_get_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled) {
  return get_equalizer(aux, port, bands, count, enabled);
}
da_error da_get_protection_eq_1(const da_port* port, da_eq_band** bands, size_t* count, bool* enabled) {
  return get_equalizer(protection, port, bands, count, enabled);
}
