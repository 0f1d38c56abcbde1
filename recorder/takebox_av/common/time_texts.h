// Instants, which are microseconds since the epoch, as GLib's dates and as the outputs' texts. All in UTC.
#pragma once

#include <cstdint>
#include <string>

#include "glib_support/handles.h"

namespace recorder {

using glib_support::DateTime;

DateTime date_time_of(std::int64_t instant);  // beyond the years 1 to 9999, the nearest that there is
std::int64_t instant_of(GDateTime* time);

std::string format_utc_time_ms(std::int64_t instant);   // 20240131T235959.123Z
std::string format_compact_time(std::int64_t instant);  // 20240131235959123
std::string format_segment_name(std::int64_t instant);  // 20240131_235959
std::string format_iso8601(std::int64_t instant);       // 2024-01-31T23:59:59.123456Z

}  // namespace recorder
