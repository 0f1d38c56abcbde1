#include "tonecore/tonectl/queries.h"

#include <syslog.h>

#include "tonecore/tonectl/forms.h"

namespace tonecore::tonectl {
namespace {

using namespace jansson_support;

// Where nothing stored is an answer too.
bool has_failed(da_error error) { return error && error != DA_ERROR_NOT_FOUND; }

da_error add_levels(const Json& answer, const da_port* port, int type, bool processed) {
  base::Allocated<double> levels;
  std::size_t count = 0;
  if (const da_error error = da_get_levels_1(port, type, processed, base::out(levels), &count)) return error;
  Json listed = array();
  for (const double level : std::span(levels.get(), count)) {
    if (append(listed, level)) continue;
    syslog(LOG_ERR, "Failed to add levels (type: '%s') to API output", level_types[type]);
    return DA_ERROR_INTERNAL;
  }
  set(answer, level_types[type], std::move(listed));
  return DA_OK;
}

}  // namespace

Answer get_switch(decltype(da_get_nc_1) get, const Context& context) {
  bool enabled = false;
  if (const da_error error = get(&context.port, &enabled)) return std::unexpected(error);
  return object("enabled", enabled);
}

Answer get_gain(decltype(da_get_amp_gain_1) get, const Context& context) {
  double gain = 0;
  if (const da_error error = get(&context.port, &gain)) return std::unexpected(error);
  return object("gain", gain);
}

Answer get_equalizer(decltype(da_get_eq_1) get, const Context& context) {
  base::Allocated<da_eq_band> bands;
  std::size_t count = 0;
  bool enabled = true;
  const da_error error = get(&context.port, base::out(bands), &count, &enabled);
  if (has_failed(error)) return std::unexpected(error);
  Answer answer = tonectl_eq_to_json({bands.get(), count});
  if (answer) set(*answer, "enabled", enabled);
  return answer;
}

Answer get_aec(const Context& context) {
  int duplex = DA_UNSET;
  bool enabled = false;
  if (const da_error error = da_get_aec_1(&context.port, &duplex, &enabled)) return std::unexpected(error);
  Json answer = object("enabled", enabled);
  if (duplex >= 0 && duplex < DA_DUPLEX_COUNT) set(answer, "duplex", duplex_modes[duplex]);
  return answer;
}

Answer get_mixer(const Context& context) {
  base::Allocated<std::int32_t> channels;
  base::Allocated<double> gains;
  std::size_t count = 0;
  const da_error error = da_get_mixer_mode_1(&context.port, base::out(channels), base::out(gains), &count);
  if (has_failed(error)) return std::unexpected(error);
  Json answer = object();
  for (std::size_t index = 0; index < count; ++index) {
    set(answer, std::to_string(channels.get()[index]).c_str(), gains.get()[index]);
  }
  return answer;
}

Answer get_frequency_range(const Context& context) {
  int low = DA_UNSET, high = DA_UNSET;
  const da_error error = da_get_supp_freq_range_1(&context.port, &low, &high);
  if (has_failed(error)) return std::unexpected(error);
  Json answer = object();
  if (low > 0) set(answer, "low", low);
  if (high > 0) set(answer, "high", high);
  return answer;
}

Answer get_dynamic_eq(const Context& context) {
  bool enabled = false, legacy = false;
  if (const da_error error = da_get_vereviz_eq_1(&context.port, nullptr, &enabled, &legacy))
    return std::unexpected(error);
  return object("enabled", enabled, "legacy", legacy);
}

Answer get_sound_profile(const Context& context) {
  base::Allocated<char> name;
  if (const da_error error = da_get_sound_profile_1(&context.port, base::out(name))) return std::unexpected(error);
  return object("name", name.get());
}

Answer get_levels(const Context& context, json_t* request) {
  const char* word = nullptr;
  int processed = true;
  if (!is_empty(request) && json_unpack(request, "{s?s, s?b !}", "type", &word, "processed", &processed)) {
    return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
  }
  const auto& supported = context.capabilities.level_types;
  Json answer = object();
  if (word) {
    const auto type = value_of(level_types, word);
    if (!type) return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
    if (!supported[*type]) return std::unexpected(DA_ERROR_NOT_SUPPORTED);
    if (const da_error error = add_levels(answer, &context.port, *type, processed)) return std::unexpected(error);
    return answer;
  }
  for (int type = 0; type < DA_LEVEL_COUNT; ++type) {
    const da_error error = supported[type] ? add_levels(answer, &context.port, type, processed) : DA_OK;
    if (error && error != DA_ERROR_NOT_SUPPORTED) return std::unexpected(error);
  }
  return answer;
}

}  // namespace tonecore::tonectl
