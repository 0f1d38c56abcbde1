// The clock that the scheduler follows: the system's, or for debugging one that starts at a chosen time
// and runs at a chosen rate.
#pragma once

#include <cstdint>
#include <variant>

#include "audio_common/calendar.h"
#include "json/json.h"

namespace cuecaster::model {

struct SystemTime {};

struct VirtualTime {
  audio_common::DateTime virtual_now;
  std::int64_t virtual_seconds_per_real_second = 1;  // any value: 0 stands still, below 0 runs backwards
};
constexpr auto describe(json::As<VirtualTime>) {
  return json::record("VirtualTime", json::closed, json::member("virtualNow", &VirtualTime::virtual_now),
                      json::member("virtualSecondsPerRealSecond", &VirtualTime::virtual_seconds_per_real_second));
}

struct TimeSource : std::variant<SystemTime, VirtualTime> {
  using TimeSource::variant::variant;
};
constexpr auto describe(json::As<TimeSource>) {
  return json::choice<TimeSource>("TimeSource", json::external, "SystemTime", "VirtualTime");
}

}  // namespace cuecaster::model
