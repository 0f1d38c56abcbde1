#include "tonecore/api/bands.h"

#include <array>
#include <cmath>
#include <wavecraft.h>

#include "tonecore/api/setting.h"
#include "tonecore/common/band_types.h"
#include "tonecore/common/lists.h"

using namespace tonecore;
using namespace jansson_support;

namespace {

constexpr std::uint32_t lowest_frequency = 20, highest_frequency = 20000;
constexpr double largest_gain = 48, lowest_q = 0.127, highest_q = 90, default_q = 0.707106781;

constexpr std::uint32_t filter_of_type[DA_EQ_TYPE_COUNT]{WC_BIQUAD_PEAKING,  WC_BIQUAD_LOW_SHELF, WC_BIQUAD_HIGH_SHELF,
                                                         WC_BIQUAD_LOW_PASS, WC_BIQUAD_HIGH_PASS, WC_BIQUAD_BAND_PASS,
                                                         WC_BIQUAD_NOTCH,    WC_BIQUAD_ALL_PASS};

using Coefficients = std::array<double, 5>;
constexpr Coefficients pass_through{1, 0, 0, 0, 0};

bool is_valid(const da_eq_band& band) {
  return band.freq >= lowest_frequency && band.freq <= highest_frequency &&
         (!uses_gain(band) || std::abs(band.gain) <= largest_gain) &&
         ((band.q >= lowest_q && band.q <= highest_q) || (!needs_q(band) && band.q < 0));
}

// Numbers in messages count from 1.
std::optional<da_eq_band> parse_band(json_t* value, std::size_t number) {
  da_eq_band band{.q = DA_UNSET};
  const char* name = nullptr;
  const auto frequency = member<std::uint32_t>(value, "freq");
  if (!frequency || json_unpack(value, "{s:s, s?F, s?F}", "type", &name, "gain", &band.gain, "q", &band.q)) {
    syslog(LOG_WARNING, "EQ configuration at band '%zu' is faulty", number);
    return std::nullopt;
  }
  std::size_t type = 0;
  if (!pk_reverse_str_lookup(band_type_names, DA_EQ_TYPE_COUNT, name, &type)) {
    syslog(LOG_WARNING, "EQ configuration for band '%zu' has unsupported type '%s'", number, name);
    return std::nullopt;
  }
  band.type = type;
  band.freq = *frequency;
  return band;
}

Json band_as_json(const da_eq_band& band, std::size_t number) {
  if (band.type >= DA_EQ_TYPE_COUNT) {
    syslog(LOG_WARNING, "Unsupported type '%d' when saving EQ, skipping band", static_cast<int>(band.type));
    return nullptr;
  }
  Json saved = object("type", band_type_names[band.type], "freq", band.freq);
  if (uses_gain(band) && !set(saved, "gain", band.gain)) {
    syslog(LOG_WARNING, "Failed to save gain for band '%zu', skipping band", number);
    return nullptr;
  }
  if ((needs_q(band) || band.q >= 0) && !set(saved, "q", band.q)) {
    syslog(LOG_WARNING, "Failed to save Q for band '%zu', skipping band", number);
    return nullptr;
  }
  return saved;
}

Coefficients coefficients_of(const da_eq_band& band, int sample_rate) {
  Coefficients coefficients = pass_through;
  const wc_biquad_params none{};
  wc_biquad_calc_coeffs(&none, coefficients.data());
  const wc_biquad_params filter{static_cast<double>(sample_rate), filter_of_type[band.type],
                                static_cast<double>(band.freq), band.gain, band.q > 0 ? band.q : default_q};
  if (!wc_biquad_calc_coeffs(&filter, coefficients.data())) {
    syslog(LOG_ERR, "Failed to calculate biquad filter type '%s'", da_streq_parametric_type(band.type));
  }
  return coefficients;
}

std::size_t size_of_block(const da_vtable& table, da_eq_block block) {
  if (block < 0 || block >= std::ssize(bands_of_block)) {
    syslog(LOG_ERR, "Unknown EQ block '%d'", block);
    return 0;
  }
  return table.eq_write_band ? table.*bands_of_block[block] : 0;
}

}  // namespace

bool tonecore::have_json_form(std::span<const da_eq_band> bands) {
  return std::ranges::all_of(bands, [](const da_eq_band& band) {
    return band.type < DA_EQ_TYPE_COUNT && (!uses_gain(band) || std::isfinite(band.gain)) && std::isfinite(band.q);
  });
}

da_eq_capabilities tonecore::eq_capabilities(std::size_t bands) {
  da_eq_capabilities capabilities{static_cast<std::uint32_t>(bands), da_range_int(lowest_frequency, highest_frequency),
                                  da_range_double(-largest_gain, largest_gain), da_range_double(lowest_q, highest_q)};
  std::ranges::fill(capabilities.types, 1);
  return capabilities;
}

bool eq_validate(const da_eq_band* bands, size_t count, size_t max_bands) {
  return count <= max_bands && (bands || !count) && have_json_form({bands, count}) &&
         std::all_of(bands, bands + count, is_valid);
}

da_error eq_parse(json_t* value, da_eq_band** bands, size_t* count) {
  const auto type = member<std::string>(value, "type");
  json_t* listed = json_object_get(value, "bands");
  if (!type || !listed) return DA_ERROR_INVALID_ARGUMENT;
  if (type != "parametric") {
    syslog(LOG_WARNING, "Failed to parse unsupported EQ type '%s'", type->c_str());
    return DA_ERROR_NOT_SUPPORTED;
  }
  std::vector<da_eq_band> parsed;
  while (json_t* element = json_array_get(listed, parsed.size())) {
    const auto band = parse_band(element, parsed.size() + 1);
    if (!band) return DA_ERROR_INVALID_ARGUMENT;
    parsed.push_back(*band);
  }
  *bands = copy_array(parsed);
  *count = parsed.size();
  return DA_OK;
}

da_error eq_save_to_json(const da_eq_band* bands, size_t count, json_t** value) {
  Json listed = array();
  for (std::size_t index = 0; index < count; ++index) append(listed, band_as_json(bands[index], index + 1));
  return hand_out(object("type", "parametric", "bands", std::move(listed)), value);
}

da_error eq_write(const da_port* port, const da_vtable* table, const da_eq_band* bands, size_t count, da_eq_block block,
                  size_t bank) {
  if (!port || !table) return DA_ERROR_INVALID_ARGUMENT;
  for (const da_eq_band& band : std::span(bands, bands ? count : 0)) {
    if (band.type < DA_EQ_TYPE_COUNT) continue;
    return fail(DA_ERROR_INVALID_ARGUMENT, "Unknown band type '%d'", static_cast<int>(band.type));
  }
  std::vector<Coefficients> filters(size_of_block(*table, block), pass_through);
  if (!eq_validate(bands, count, filters.size())) return DA_ERROR_NOT_SUPPORTED;
  std::transform(bands, bands + count, filters.begin(),
                 [&](const da_eq_band& band) { return coefficients_of(band, table->sample_rate); });
  da_error result = DA_OK;
  for (std::size_t index = 0; index < filters.size(); ++index) {
    if (table->eq_write_band(port, block, bank, index, filters[index].data()) == DA_OK) continue;
    syslog(LOG_WARNING, "Failed to write band %zu on block enum %d", index + 1, block);
    result = DA_ERROR_INTERNAL;
  }
  return result;
}
