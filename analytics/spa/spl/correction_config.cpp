#include "analytics/spa/spl/correction_config.h"

#include <algorithm>
#include <syslog.h>

#include "analytics/common/relaxed_json.h"

namespace analytics::spa::spl {

namespace {

constexpr std::size_t most_taps = 256, longest_name = 7;

// The numbers in an array of objects, in their order; the members' names mean nothing.
bool read_iir(JsonCursor&& elements, std::array<float, 10>& coefficients) {
  std::size_t count = 0;
  for (auto element = elements.next(); element && element->is_object(); element = elements.next()) {
    for (JsonCursor members = elements.enter(); const auto name = members.next();) {
      const auto value = members.next();
      const auto number = value ? value->number() : std::nullopt;
      if (!number || name->text().size() > longest_name) continue;
      if (count == coefficients.size()) return false;
      coefficients[count++] = *number;
    }
  }
  return count == coefficients.size();
}

bool read_fir(JsonCursor&& elements, std::vector<float>& taps) {
  taps.clear();
  for (auto element = elements.next(); element && element->number(); element = elements.next()) {
    if (taps.size() == most_taps) return false;
    taps.push_back(*element->number());
  }
  return !taps.empty();
}

}  // namespace

std::optional<Correction> read_correction(std::string_view json) {
  JsonCursor document(json);
  if (const auto first = document.next(); !first || !first->is_object()) {
    syslog(LOG_WARNING, "Syntax error in SPL correction filter definition");
    return {};
  }
  Correction correction;
  bool has_am = false, has_bm = false, has_fir = false;
  for (JsonCursor members = document.enter(); const auto key = members.next();) {
    const std::string name = key->text();
    const auto value = members.next();
    const bool is_array = value && value->is_array();
    bool sound = true;
    if (name == "filter.correction.fs48000.iir.am")
      sound = has_am = is_array && read_iir(members.enter(), correction.am);
    if (name == "filter.correction.fs48000.iir.bm")
      sound = has_bm = is_array && read_iir(members.enter(), correction.bm);
    if (name == "filter.correction.fs48000.fir")
      sound = has_fir = is_array && read_fir(members.enter(), correction.fir);
    if (sound) continue;
    syslog(LOG_WARNING, "Syntax error in %s", name.c_str());
    return {};
  }
  if (has_am && has_bm && has_fir) return correction;
  syslog(LOG_WARNING, "Correction filter section missing in SPL configuration file");
  return {};
}

}  // namespace analytics::spa::spl
