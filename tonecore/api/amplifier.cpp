#include "tonecore/api/amplifier.h"

#include <cmath>

#include "da_init.h"
#include "da_settings.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

int current_poe_class = DA_UNSET;

Result<poe_gain_offset> read_offset(const json_t* value) {
  if (const auto offset = read<double>(value)) return poe_gain_offset{*offset, false};
  const auto text = read<std::string>(value);
  if (text == "mute") return poe_gain_offset{0, true};
  return std::unexpected(
      text ? fail(DA_ERROR_INTERNAL, "Invalid PoE class string value, expected \"mute\", got %s", text->c_str())
           : fail(DA_ERROR_INTERNAL, "Invalid PoE class offset type, expected number or \"mute\" string"));
}

}  // namespace

da_error tonecore::set_poe_class(int poe_class) {
  if (!da_poe_class_validate(poe_class)) {
    return fail(DA_ERROR_INVALID_ARGUMENT, "Notified with invalid PoE class (%d)", poe_class);
  }
  current_poe_class = poe_class;

  // The devices' own ports first: what is set on the ports below goes over that.
  std::size_t devices = 0;
  init_get_number_of_devices(&devices);
  da_error result = DA_OK;
  for (int index = 0; std::cmp_less(index, devices); ++index) {
    const da_port device = da_port_device(index);
    const da_error error = defaults_set_api_1(&device, DA_API_AMPLIFIER_GAIN, true, CONF_EVERYWHERE);
    if (error && error != DA_ERROR_NOT_SUPPORTED) result = error;
  }
  const da_error below = defaults_set_all_devices_1(DA_API_AMPLIFIER_GAIN, true, CONF_EVERYWHERE);
  return below ? below : result;
}

void tonecore::forget_poe_class() { current_poe_class = DA_UNSET; }

da_error amp_gain_save(const da_api_data* data, json_t** value) {
  Json saved = object();
  if (!set(saved, "gain", data->amplifier.gain)) return fail(DA_ERROR_INTERNAL, "Failed to pack '%s'", "AmplifierGain");
  if (data->amplifier.poe_offsets) {
    Json offsets = object();
    for (const auto& [name, entry] : elements<poe_gain_offset>(data->amplifier.poe_offsets)) {
      if (set(offsets, name, entry.mute ? make("mute") : make(entry.offset))) continue;
      hand_out(std::move(saved), value);
      return fail(DA_ERROR_INTERNAL, "Failed to iterate %s", "poe_offsets");
    }
    set(saved, "poe_offsets", std::move(offsets));
  }
  return hand_out(std::move(saved), value);
}

da_error amp_gain_load(json_t* value, da_api_data* data) {
  const auto gain = json_is_number(value) ? read<double>(value) : member<double>(value, "gain");
  if (!gain) return fail(DA_ERROR_INTERNAL, "Failed to unpack '%s'", "AmplifierGain");
  data->amplifier.gain = *gain;
  json_t* offsets = json_object_get(value, "poe_offsets");
  if (!offsets) return DA_OK;

  OwningList<poe_gain_offset> list;
  const char* name;
  json_t* entry;
  json_object_foreach(offsets, name, entry) {
    if (int poe_class; da_string_to_poe_class(name, &poe_class)) {
      return fail(DA_ERROR_INTERNAL, "Invalid PoE class found in configuration (%s)", name);
    }
    const auto offset = read_offset(entry);
    if (!offset) return offset.error();
    if (!list.add(name, *offset)) {
      return fail(DA_ERROR_INTERNAL, "Failed to load PoE class gain offset (%s) from configuration", name);
    }
  }
  data->amplifier.poe_offsets = list.release();
  return DA_OK;
}

bool amp_gain_get_poe_offset(const da_api_data* data, int32_t poe_class, poe_gain_offset* offset) {
  if (!data || !offset) return false;
  const auto entries = elements<poe_gain_offset>(data->amplifier.poe_offsets);
  const char* name = da_strpoe_class(poe_class);
  if (entries.empty()) {
    *offset = {};
  } else if (const auto* own = find<poe_gain_offset>(data->amplifier.poe_offsets, name)) {
    *offset = *own;
  } else {
    if (name) syslog(LOG_WARNING, "PoE class (%s) found but not in configuration, continuing to try lowest", name);
    const auto level = [](const auto& entry) { return entry.value.mute ? -INFINITY : entry.value.offset; };
    *offset = std::ranges::min_element(entries, {}, level)->value;
  }
  return true;
}

da_error da_set_amp_gain_1(const da_port* port, double gain) {
  const auto table = table_for(port, DA_API_AMPLIFIER_GAIN);
  if (!table) return table.error();
  if (!da_range_double_is_included(&(*table)->amp_gain_range, gain)) return DA_ERROR_NOT_SUPPORTED;
  Setting stored(DA_API_AMPLIFIER_GAIN);
  if (const da_error error = stored.load(port)) return error;
  poe_gain_offset poe{};
  amp_gain_get_poe_offset(&stored, current_poe_class, &poe);

  const da_amp_gain applied{gain + poe.offset, poe.mute};
  if (const da_error error = (*table)->set_amp_gain(port, &applied)) return error;
  if (applied.mute) {
    report(port, "Setting amplifier gain to 'muted'");
  } else {
    report(port, "Setting amplifier gain to '%.2lf (where '%.2lf' is PoE offset)' dB", applied.gain, poe.offset);
  }
  store(port, {.api = DA_API_AMPLIFIER_GAIN, .amplifier{.gain = gain}});  // the offsets stay the product's
  return DA_OK;
}

da_error da_get_amp_gain_1(const da_port* port, double* gain) {
  Setting stored(DA_API_AMPLIFIER_GAIN);
  if (const da_error error = stored.load(port)) return error;
  *gain = stored.amplifier.gain;
  return DA_OK;
}
