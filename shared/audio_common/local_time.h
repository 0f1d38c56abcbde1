// Local time in the device's time zone. A changed /etc/localtime takes effect with the next call.
// Any thread may call these; a call that finds the zone unchanged costs one look at the file.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "audio_common/calendar.h"
#include "audio_common/clock.h"
#include "audio_common/time_zone.h"

namespace audio_common {

// Never fails: of a zone that can't be read every call warns, and takes what there is, at last UTC.
DateTime local_now(const Clock& clock = system_clock());
// The zone in force now, for a caller that converts many times with one zone, or from local time to UTC.
TimeZone local_zone();

struct ReadZone {
  TimeZone zone;
  std::string problem;  // a log line; empty when all is well
};
ReadZone read_zone(const std::string& path);

// The rule text in a zone file's footer, cut after its last digit; the error says what is wrong.
std::expected<std::string, std::string> zone_footer(std::string_view content);

// The longest beginning that ends with an ASCII digit: "EST5EDT" becomes "EST5".
std::string_view trim_after_last_digit(std::string_view text);

}  // namespace audio_common
