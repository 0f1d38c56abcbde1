// The frequencies that a port is to carry.
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"

using namespace tonecore;
using namespace jansson_support;

da_error supp_freq_range_save(const da_api_data* data, json_t** value) {
  const auto [low, high] = data->supp_freq_range;
  Json saved = object();
  if (low >= 0) set(saved, "low", low);
  if (high >= 0) set(saved, "high", high);
  return hand_out(std::move(saved), value);
}

da_error supp_freq_range_load(json_t* value, da_api_data* data) {
  json_int_t low = DA_UNSET, high = DA_UNSET;
  if (json_unpack(value, "{s?I, s?I}", "low", &low, "high", &high) || !std::in_range<int>(low) ||
      !std::in_range<int>(high)) {
    return fail(DA_ERROR_INTERNAL, "Failed to unpack 'low' and/or 'high'");
  }
  data->supp_freq_range = {static_cast<int>(low), static_cast<int>(high)};
  return DA_OK;
}

da_error da_set_supp_freq_range_1(const da_port* port, int low, int high) {
  const auto table = table_for(port, DA_API_SUPPORTED_FREQUENCY_RANGE);
  if (!table) return table.error();
  for (const int end : {low, high}) {
    if (end >= 0 && !da_range_int_is_included(&(*table)->supp_freq_range, end)) return DA_ERROR_NOT_SUPPORTED;
  }
  if (high >= 0 && high < low) return DA_ERROR_INVALID_ARGUMENT;
  if (const da_error error = (*table)->set_supp_freq_range(port, low, high)) return error;
  report(port, "Setting supported frequency range (low: '%d' Hz) (high: '%d' Hz)", low, high);
  store(port, {.api = DA_API_SUPPORTED_FREQUENCY_RANGE, .supp_freq_range{low, high}});
  return DA_OK;
}

da_error da_get_supp_freq_range_1(const da_port* port, int* low, int* high) {
  if (!low || !high) return DA_ERROR_INVALID_ARGUMENT;
  Setting stored(DA_API_SUPPORTED_FREQUENCY_RANGE);
  if (const da_error error = stored.load(port)) return error;
  *low = stored.supp_freq_range.low;
  *high = stored.supp_freq_range.high;
  return DA_OK;
}
