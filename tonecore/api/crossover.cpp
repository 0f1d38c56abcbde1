// The crossover: gain, delay and bands for each channel of a port.
#include <cmath>
#include <span>

#include "da_eq.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"
#include "tonecore/common/lists.h"

using namespace tonecore;

namespace {

bool is_worth_a_line(double value) { return !common_util_double_is_equal(value, 0, 0.1); }

bool fits(const da_vtable& table, const crossover_channel& channel) {
  return (!table.xo_eq_bands || eq_validate(channel.bands, channel.count, table.xo_eq_bands)) &&
         (!table.set_xo_gain || da_range_double_is_included(&table.xo_gain_range, channel.gain)) &&
         (!table.set_xo_delay || da_range_double_is_included(&table.xo_delay_range, channel.delay));
}

da_error write_gain(const da_port* port, const da_vtable& table, const crossover_channel& channel) {
  if (!table.set_xo_gain) return DA_OK;
  if (const da_error error = table.set_xo_gain(port, channel.invert, channel.gain)) {
    return fail(error, "Failed to set crossover gain '%.2lf' dB (inverted: '%s')%s", channel.gain,
                yes_no(channel.invert), on(port).c_str());
  }
  if (is_worth_a_line(channel.gain) || channel.invert) {
    report(port, "Setting crossover gain to '%.2lf' dB (inverted: '%s')", channel.gain, yes_no(channel.invert));
  }
  return DA_OK;
}

da_error write_delay(const da_port* port, const da_vtable& table, const crossover_channel& channel) {
  if (!table.set_xo_delay) return DA_OK;
  const int samples = static_cast<int>(std::lround(table.xo_sample_rate * channel.delay / 1000000.0));
  if (const da_error error = table.set_xo_delay(port, samples, channel.delay)) {
    return fail(error, "Failed to set crossover delay '%.2lf' us, '%d' samples%s", channel.delay, samples,
                on(port).c_str());
  }
  if (is_worth_a_line(channel.delay)) {
    report(port, "Setting crossover delay to '%.2lf' us, '%d' samples", channel.delay, samples);
  }
  return DA_OK;
}

da_error write_bands(const da_port* port, const da_vtable& table, const crossover_channel& channel) {
  if (!table.eq_write_band || !table.xo_eq_bands) return DA_OK;
  if (const da_error error = eq_write(port, &table, channel.bands, channel.count, DA_EQ_BLOCK_CROSSOVER, 0)) {
    return fail(error, "Failed to set crossover EQ with '%zu' bands%s", channel.count, on(port).c_str());
  }
  if (channel.count) report(port, "Setting crossover EQ with '%zu' bands", channel.count);
  return DA_OK;
}

}  // namespace

da_error xo_load(json_t* value, da_api_data* data) {
  json_t* listed = json_object_get(value, "channels");
  if (!listed) return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to unpack '%s' in API '%s'", "channels", "Crossover");
  const std::size_t count = json_array_size(listed);
  if (!count) return DA_ERROR_INVALID_ARGUMENT;

  Setting loaded(DA_API_CROSSOVER);
  loaded.xo = {copy_array(std::vector<crossover_channel>(count)), count};
  for (std::size_t index = 0; index < count; ++index) {
    crossover_channel& channel = loaded.xo.channels[index];
    json_t* eq = nullptr;
    int invert = false;
    if (json_unpack(json_array_get(listed, index), "{s?o, s?F, s?{s?F}, s?b}", "eq", &eq, "gain", &channel.gain,
                    "delay", "us", &channel.delay, "invert", &invert)) {
      return fail(DA_ERROR_INVALID_ARGUMENT, "Failed to unpack crossover parameters in API '%s'", "Crossover");
    }
    channel.invert = invert;
    if (const da_error error = eq ? eq_parse(eq, &channel.bands, &channel.count) : DA_OK) return error;
  }
  data->xo = std::exchange(loaded.xo, {});
  return DA_OK;
}

da_error da_set_xo_1(const da_port* port, const crossover_channel* channels, size_t count) {
  if (!port || !channels || !count) return DA_ERROR_INVALID_ARGUMENT;
  const auto table = merged_table(port, DA_API_CROSSOVER);
  if (!table) return DA_ERROR_NOT_SUPPORTED;
  if (count != table->xo_channels ||
      !std::all_of(channels, channels + count, [&](const auto& channel) { return fits(*table, channel); })) {
    return DA_ERROR_INVALID_ARGUMENT;
  }
  da_error result = DA_OK;
  da_port target = *port;
  for (target.channel = 0; std::cmp_less(target.channel, count); ++target.channel) {
    for (const auto write : {write_gain, write_delay, write_bands}) {
      if (const da_error error = write(&target, *table, channels[target.channel])) result = error;
    }
  }
  return result;
}
