// What the manager is told of a running recording. Plain values; the recording thread's.
#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

#include "recorder/takebox_av/buffer/memory_control.h"

namespace recorder {

struct SegmentStatistics {
  std::uint32_t ended_by_duration = 0, ended_other = 0;
  std::int64_t min_us = 0, last_us = 0, average_us = 0, max_us = 0;
  std::uint32_t counted = 0;

  // Two equal durations in a row count once.
  void add(std::int64_t duration_us) {
    if (duration_us == 0 || duration_us == last_us) return;
    last_us = duration_us;
    min_us = counted ? std::min(min_us, duration_us) : duration_us;
    max_us = counted ? std::max(max_us, duration_us) : duration_us;
    if (counted < std::numeric_limits<std::uint32_t>::max()) ++counted;
    average_us += (duration_us - average_us) / counted;
  }
};

struct Statistics {
  BufferFigures buffer;
  std::int64_t media_size;
  std::int32_t active_segments;
  SegmentStatistics segments;
};

}  // namespace recorder
