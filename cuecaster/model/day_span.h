// How far events lie from the day that they belong to: relative events may begin before its midnight or end days
// later. Whoever has to know a date's events, or what is on at a moment, computes that many days around it.
#pragma once

#include <chrono>

#include "cuecaster/model/configuration.h"

namespace cuecaster::model {

// The events of day D lie on D + first to D + last.
struct DaySpan {
  std::chrono::days first{0}, last{0};
};

// Never too small, but for the limit: an offset may name a time decades away, and every day counted costs a
// computation. Follows each reference once.
DaySpan day_span(const SchedulerConf& configuration, std::chrono::days limit);

}  // namespace cuecaster::model
