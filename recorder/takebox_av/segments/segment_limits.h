// When a segment is long or large enough. Free of state.
#pragma once

#include <cstdint>

#include "recorder/takebox_av/parameters.h"

namespace recorder {

struct Limits {
  std::uint64_t min, desired, max;
};

void set_segment_limits(takebox_av_parameters& parameters, Limits seconds, Limits bytes);

struct SegmentEnd {
  bool due;  // at the next key frame
  bool by_duration;
  bool hard;  // a maximum is reached, which is worth asking for a key frame
};

SegmentEnd check_segment_end(const takebox_av_parameters& parameters, std::int64_t duration_us, std::uint64_t bytes);

}  // namespace recorder
