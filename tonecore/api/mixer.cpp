// Which channels are mixed, and how loud each is.
#include <climits>
#include <cmath>
#include <span>

#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

da_error mixer_normalize(const double* gains, size_t count, bool amplitude, double** normalized) {
  const double factor = amplitude ? 20 : 10;
  double sum = 0;
  for (const double gain : std::span(gains, count)) sum += std::pow(10, gain / factor);
  *normalized = copy_array(std::span(gains, count));
  for (double& gain : std::span(*normalized, count)) gain -= factor * std::log10(sum);
  return DA_OK;
}

da_error mixer_save(const da_api_data* data, json_t** value) {
  const auto& [channels, gains, count] = data->mixer;
  Json saved = object();
  for (std::size_t index = 0; index < count; ++index) {
    if (set(saved, std::to_string(channels[index]).c_str(), gains[index])) continue;
    return fail(DA_ERROR_INTERNAL, "Failed to pack mixer channel '%d' with gain '%.2lf' dB", channels[index],
                gains[index]);
  }
  return hand_out(std::move(saved), value);
}

da_error mixer_load(json_t* value, da_api_data* data) {
  std::vector<std::int32_t> channels;
  std::vector<double> gains;
  const char* key;
  json_t* gain;
  json_object_foreach(value, key, gain) {
    channels.push_back(static_cast<std::int32_t>(std::clamp<long>(std::strtol(key, nullptr, 10), INT_MIN, INT_MAX)));
    gains.push_back(json_number_value(gain));
  }
  data->mixer = {copy_array(channels), copy_array(gains), gains.size()};
  return DA_OK;
}

da_error da_set_mixer_mode_1(const da_port* port, const int32_t* channels, const double* gains, size_t count) {
  if (count ? !channels || !gains : channels || gains) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = table_for(port, DA_API_MIXER_MODE);
  if (!table) return table.error();
  if (count > (*table)->mixer_channels) return DA_ERROR_NOT_SUPPORTED;
  for (std::size_t index = 0; index < count; ++index) {
    if (channels[index] < 0 || std::cmp_greater_equal(channels[index], (*table)->mixer_channels) ||
        !da_range_double_is_included(&(*table)->mixer_gain_range, gains[index])) {
      return DA_ERROR_NOT_SUPPORTED;
    }
    // The store has room for one gain of a channel: after a restart the mix would be another.
    if (std::count(channels, channels + index, channels[index])) return DA_ERROR_INVALID_ARGUMENT;
  }
  base::Allocated<double> normalized;
  if (const da_error error = mixer_normalize(gains, count, true, base::out(normalized))) return error;
  if (const da_error error = (*table)->set_mixer_mode(port, channels, normalized.get(), count)) return error;
  report(port, "Setting mixer with '%zu' channel(s)", count);
  for (std::size_t index = 0; index < count; ++index) {
    report(port, "Mixing channel '%d': %.2lf dB", channels[index], normalized.get()[index]);
  }
  store(port, {.api = DA_API_MIXER_MODE, .mixer{const_cast<int32_t*>(channels), const_cast<double*>(gains), count}});
  return DA_OK;
}

da_error da_get_mixer_mode_1(const da_port* port, int32_t** channels, double** gains, size_t* count) {
  if (!channels || !gains || !count) return DA_ERROR_INVALID_ARGUMENT;
  Setting stored(DA_API_MIXER_MODE);
  if (const da_error error = stored.load(port)) return error;
  *channels = std::exchange(stored.mixer.channels, nullptr);
  *gains = std::exchange(stored.mixer.gains, nullptr);
  *count = stored.mixer.count;
  return DA_OK;
}
