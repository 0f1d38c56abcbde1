// VerevizEQ: several filter banks, among which the backend chooses by the headroom that is left.
#include <cmath>

#include "tonecore/api/bands.h"
#include "tonecore/api/setting.h"
#include "tonecore/api/tables.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

using Bank = vereviz_eq_filter_bank;

void free_members(Bank& bank) { std::free(bank.bands); }

std::optional<Bank> parse_bank(json_t* value, std::size_t index) {
  const auto type = member<std::string>(value, "type");
  if (type != "parametric") {
    if (type) syslog(LOG_ERR, "Invalid EQ type '%s'", type->c_str());
    if (!type) syslog(LOG_ERR, "Failed to parse filter bank type at index '%zu", index);
    return std::nullopt;
  }
  base::Allocated<da_eq_band> bands;
  std::size_t count = 0;
  if (eq_parse(value, base::out(bands), &count)) return std::nullopt;
  double min = DA_UNSET, step = DA_UNSET, max = DA_UNSET;
  int legacy = false;
  if (json_unpack(value, "{s?{s?F, s?F, s?F}, s?b}", "headroom", "min", &min, "step", &step, "max", &max, "legacy",
                  &legacy)) {
    syslog(LOG_ERR, "Failed to parse filter bank settings");
    return std::nullopt;
  }
  return Bank{bands.release(), count, VEREVIZ_EQ_PARAMETRIC, da_range_double_with_step(min, step, max), legacy != 0};
}

bool has_json_form(const Bank& bank) {
  const auto& [min, max, step] = bank.headroom.limits.reals;
  return have_json_form({bank.bands, bank.count}) && std::isfinite(min) && std::isfinite(max) && std::isfinite(step);
}

Json bank_as_json(const Bank& bank) {
  if (bank.type != VEREVIZ_EQ_PARAMETRIC) {
    syslog(LOG_ERR, "Unknown filter bank type '%d'", static_cast<int>(bank.type));
    return nullptr;
  }
  Json saved, headroom = object();
  if (eq_save_to_json(bank.bands, bank.count, base::out(saved))) return nullptr;
  for (const auto& [key, limit] : {std::pair{"min", da_range_double_get_min(&bank.headroom)},
                                   {"step", da_range_double_get_step(&bank.headroom)},
                                   {"max", da_range_double_get_max(&bank.headroom)}}) {
    if (std::round(limit) >= 0) set(headroom, key, limit);
  }
  if (json_object_size(headroom.get())) set(saved, "headroom", std::move(headroom));
  set(saved, "legacy", bank.legacy);
  return saved;
}

// Null bypasses it.
bool write_bank(const da_port* port, const da_vtable* table, const Bank* bank, std::size_t index) {
  std::vector<da_eq_band> bands;
  if (bank) {
    if (da_range_double_get_step(&bank->headroom) > 0) {
      syslog(LOG_WARNING, "Step is not implemented for parametric filters, writing according to DSP library defaults");
    }
    bands.assign(bank->bands, bank->bands + bank->count);
    if (bank->count) bands.resize(table->vereviz_eq_bands, bank->bands[bank->count - 1]);
  }
  if (eq_write(port, table, bands.data(), bands.size(), DA_EQ_BLOCK_VEREVIZ, index) == DA_OK) return true;
  syslog(LOG_ERR, "Failed to write filter bank '%zu' in dynamic EQ", index);
  return false;
}

}  // namespace

da_error vereviz_eq_load(json_t* value, da_api_data* data) {
  da_vereviz_eq& eq = data->vereviz_eq;
  take(member<bool>(value, "enabled"), eq.enabled, eq.has_enabled);
  take(member<bool>(value, "legacy"), eq.legacy, eq.has_legacy);
  json_t* listed = json_object_get(value, "banks");
  if (!listed) return DA_OK;
  OwningList<Bank, free_members> banks;
  for (std::size_t index = 0; json_t* element = json_array_get(listed, index); ++index) {
    const auto bank = parse_bank(element, index);
    if (!bank) return DA_ERROR_INTERNAL;
    banks.add(*bank);
  }
  eq.banks = banks.release();
  eq.has_banks = true;
  return DA_OK;
}

da_error vereviz_eq_save(const da_api_data* data, json_t** value) {
  const da_vereviz_eq& eq = data->vereviz_eq;
  Json listed = array(), saved = object();
  for (const auto& bank : elements<Bank>(eq.banks)) {
    if (!append(listed, bank_as_json(bank.value))) return DA_ERROR_INTERNAL;
  }
  if (eq.has_banks) set(saved, "banks", std::move(listed));
  if (eq.has_enabled) set(saved, "enabled", eq.enabled);
  if (eq.has_legacy) set(saved, "legacy", eq.legacy);
  return hand_out(json_object_size(saved.get()) ? std::move(saved) : nullptr, value);
}

da_error vereviz_eq_set(const da_port* port, const da_vtable* table, const pk_list* listed, bool enabled, bool legacy) {
  if (!port || !table) return DA_ERROR_INVALID_ARGUMENT;
  const auto banks = elements<Bank>(listed);
  const auto fits = [&](const Bank& bank) {
    return bank.type == VEREVIZ_EQ_PARAMETRIC &&
           eq_validate(bank.bands, bank.count, table->eq_write_band ? table->vereviz_eq_bands : 0);
  };
  if (banks.size() > table->vereviz_eq_banks ||
      !std::ranges::all_of(banks, [&](const auto& bank) { return fits(bank.value); })) {
    return DA_ERROR_NOT_SUPPORTED;
  }
  da_error result = DA_OK;
  for (std::size_t index = 0; index < table->vereviz_eq_banks; ++index) {
    const bool filters = enabled && index < banks.size() && (!legacy || banks[index].value.legacy);
    if (write_bank(port, table, filters ? &banks[index].value : nullptr, index)) continue;
    result = DA_ERROR_INTERNAL;
    if (!filters) continue;
    syslog(LOG_WARNING, "Failed to apply filter bank '%zu', bypassing instead", index);
    if (!write_bank(port, table, nullptr, index)) {
      syslog(LOG_ERR, "Failed to bypass filter bank as fallback, audio might be distorted");
    }
  }
  return result;
}

da_error da_set_vereviz_eq_1(const da_port* port, pk_list* const* banks, const bool* enabled, const bool* legacy) {
  const auto table = table_for(port, DA_API_VEREVIZ_EQ);
  if (!table) return table.error();
  const auto is_lost = [](const auto& bank) { return !has_json_form(bank.value); };
  if (banks && std::ranges::any_of(elements<Bank>(*banks), is_lost)) return DA_ERROR_INVALID_ARGUMENT;
  da_api_data given{.api = DA_API_VEREVIZ_EQ, .vereviz_eq{}};
  take(banks, given.vereviz_eq.banks, given.vereviz_eq.has_banks);
  take(enabled, given.vereviz_eq.enabled, given.vereviz_eq.has_enabled);
  take(legacy, given.vereviz_eq.legacy, given.vereviz_eq.has_legacy);
  Setting whole(DA_API_VEREVIZ_EQ);
  if (const da_error error = whole.load_under(port, given)) return error;

  const da_vereviz_eq& eq = whole.vereviz_eq;
  if (const da_error error = vereviz_eq_set(port, *table, eq.banks, eq.enabled, eq.legacy)) return error;
  report(port, "Setting dynamic EQ with '%zu' filter banks (enabled: '%s') (legacy: '%s')",
         eq.banks ? pk_list_size(eq.banks) : 0, yes_no(eq.enabled), yes_no(eq.legacy));
  store_given_parts(port, given);
  return DA_OK;
}

da_error da_get_vereviz_eq_1(const da_port* port, pk_list** banks, bool* enabled, bool* legacy) {
  Setting stored(DA_API_VEREVIZ_EQ);
  if (const da_error error = stored.load(port)) return error;
  if (banks) *banks = std::exchange(stored.vereviz_eq.banks, nullptr);
  if (enabled) *enabled = stored.vereviz_eq.enabled;
  if (legacy) *legacy = stored.vereviz_eq.legacy;
  return DA_OK;
}
