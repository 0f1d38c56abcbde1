// Local time in the device's time zone. A changed /etc/localtime takes effect with the next call.
// Any thread may call these; a call that finds the zone unchanged costs one look at the file.
#pragma once

#include <cstdint>
#include <expected>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <sys/types.h>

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

// The zone that a file holds now: read again when the file has changed, and as long as it can't be read.
class ZoneFile {
 public:
  explicit ZoneFile(std::string path) : path_(std::move(path)) {}
  TimeZone zone();

 private:
  struct State {
    dev_t device;
    ino_t inode;
    std::int64_t seconds, nanoseconds;  // of the last change, which no copy can keep as it keeps the file's time
    bool operator==(const State&) const = default;
  };
  std::optional<State> state() const;

  const std::string path_;
  std::mutex mutex_;
  std::optional<State> known_;
  ReadZone read_;
};

// The rule text in a zone file's footer, cut after its last digit; the error says what is wrong.
std::expected<std::string, std::string> zone_footer(std::string_view content);

// The longest beginning that ends with an ASCII digit: "EST5EDT" becomes "EST5".
std::string_view trim_after_last_digit(std::string_view text);

}  // namespace audio_common
