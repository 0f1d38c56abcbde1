#include "recorder/takebox_av/common/time_texts.h"

#include <algorithm>
#include <fmt/core.h>

#include "glib_support/handles.h"

namespace recorder {
namespace {

using glib_support::Text;

// `pattern` takes the text of `date_format`, and may take the milliseconds.
std::string formatted(std::int64_t instant, const char* date_format, fmt::format_string<char*, int> pattern) {
  const DateTime time = date_time_of(instant);
  const Text date(g_date_time_format(time.get(), date_format));
  return fmt::format(pattern, date.get(), g_date_time_get_microsecond(time.get()) / 1000);
}

}  // namespace

DateTime date_time_of(std::int64_t instant) {
  constexpr std::int64_t earliest = -62'135'596'800'000'000, latest = 253'402'300'799'999'999;
  const DateTime epoch(g_date_time_new_from_unix_utc(0));
  return DateTime(g_date_time_add(epoch.get(), std::clamp(instant, earliest, latest)));
}

std::int64_t instant_of(GDateTime* time) {
  return g_date_time_to_unix(time) * G_USEC_PER_SEC + g_date_time_get_microsecond(time);
}

std::string format_utc_time_ms(std::int64_t instant) { return formatted(instant, "%Y%m%dT%H%M%S", "{}.{:03}Z"); }
std::string format_compact_time(std::int64_t instant) { return formatted(instant, "%Y%m%d%H%M%S", "{}{:03}"); }
std::string format_segment_name(std::int64_t instant) { return formatted(instant, "%Y%m%d_%H%M%S", "{}"); }

std::string format_iso8601(std::int64_t instant) {
  return Text(g_date_time_format_iso8601(date_time_of(instant).get())).get();
}

}  // namespace recorder
