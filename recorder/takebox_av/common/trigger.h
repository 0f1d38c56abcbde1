// What caused the recording. A start message replaces it on the main loop while the outputs may be reading it on the
// recording thread, so these three fields of the parameters are touched through here only.
#pragma once

#include <cstdint>
#include <string>

#include "recorder/takebox_av/parameters.h"

namespace recorder {

struct Trigger {
  std::string event_name, trigger_name;
  std::int64_t time_us = -1;  // since the epoch; -1: none
};

Trigger trigger_of(const takebox_av_parameters& parameters);

// The parameters point into `kept` from then on.
void set_trigger(takebox_av_parameters& parameters, Trigger& kept, Trigger trigger);

}  // namespace recorder
