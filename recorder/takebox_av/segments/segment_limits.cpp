#include "recorder/takebox_av/segments/segment_limits.h"

#include <algorithm>

namespace recorder {

void set_segment_limits(takebox_av_parameters& parameters, Limits seconds, Limits bytes) {
  parameters.segment_duration_min_s = seconds.min;
  parameters.segment_duration_desired_s = seconds.desired;
  parameters.segment_duration_max_s = seconds.max;
  parameters.segment_size_min = bytes.min;
  parameters.segment_size_desired = bytes.desired;
  parameters.segment_size_max = bytes.max;
}

SegmentEnd check_segment_end(const takebox_av_parameters& parameters, std::int64_t duration_us, std::uint64_t bytes) {
  const Limits size{parameters.segment_size_min, parameters.segment_size_desired, parameters.segment_size_max};
  Limits duration{parameters.segment_duration_min_s, parameters.segment_duration_desired_s,
                  parameters.segment_duration_max_s};
  if (const std::uint64_t forced = parameters.force_duration_s) {
    duration.desired = forced;
    duration.max = std::min(forced / 2, duration.min);
  }
  const std::uint64_t seconds = std::max<std::int64_t>(duration_us, 0) / 1'000'000;
  const bool by_duration = seconds >= duration.desired && (seconds >= duration.max || bytes >= size.min);
  const bool by_size = bytes >= size.desired && (seconds >= duration.min || bytes >= size.max);
  return {by_duration || by_size, by_duration, seconds >= duration.max || bytes >= size.max};
}

}  // namespace recorder
