#include "tonecore/tonectl/forms.h"

#include <cmath>
#include <plainkit.h>
#include <syslog.h>

#include "tonecore/common/band_types.h"

namespace tonecore::tonectl {
namespace {

using namespace jansson_support;

std::optional<da_eq_band> read_band(json_t* value) {
  const char* word = nullptr;
  json_int_t frequency = 0;
  da_eq_band band{.q = DA_UNSET};
  if (json_unpack(value, "{s:s, s:I, s?F, s?F !}", "type", &word, "freq", &frequency, "q", &band.q, "gain",
                  &band.gain)) {
    return std::nullopt;
  }
  const auto type = value_of(band_type_names, word);
  if (!type || frequency <= 0 || !std::in_range<int>(frequency)) return std::nullopt;
  band.type = *type;
  band.freq = frequency;
  if ((uses_gain(band) && !json_object_get(value, "gain")) || (needs_q(band) && !json_object_get(value, "q"))) {
    return std::nullopt;
  }
  return band;
}

}  // namespace

std::optional<int> value_of(Words words, const char* word) {
  std::size_t index = 0;
  if (!pk_reverse_str_lookup(words.data(), words.size(), word, &index)) return std::nullopt;
  return static_cast<int>(index);
}

std::expected<std::vector<da_eq_band>, da_error> tonectl_json_to_eq(json_t* listed) {
  if (!json_is_array(listed)) {
    syslog(LOG_WARNING, "Invalid arguments supplied to JSON -> EQ conversion");
    return std::unexpected(DA_ERROR_INTERNAL);
  }
  std::vector<da_eq_band> bands;
  while (json_t* element = json_array_get(listed, bands.size())) {
    const auto band = read_band(element);
    if (!band) return std::unexpected(DA_ERROR_INVALID_ARGUMENT);
    bands.push_back(*band);
  }
  return bands;
}

Answer tonectl_eq_to_json(std::span<const da_eq_band> bands) {
  Json listed = array();
  for (const da_eq_band& band : bands) {
    if (band.type >= DA_EQ_TYPE_COUNT) {
      syslog(LOG_ERR, "Failed to convert EQ type '%d' to string", static_cast<int>(band.type));
      return std::unexpected(DA_ERROR_INTERNAL);
    }
    Json written = object("type", band_type_names[band.type], "freq", band.freq);
    if (uses_gain(band)) set(written, "gain", band.gain);
    if (needs_q(band) || band.q > 0) set(written, "q", band.q);
    append(listed, std::move(written));
  }
  return object("bands", std::move(listed));
}

}  // namespace tonecore::tonectl
