// Asks the video source for a key frame, at which a segment can end. For the recording thread and the main loop.
#pragma once

#include "glib_support/error.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/parameters.h"

namespace recorder {

inline void force_key_frame(const takebox_av_parameters& parameters) {
  glib_support::ErrorOut error;
  if (parameters.force_key_frame && !parameters.force_key_frame(parameters.force_key_frame_data, error)) {
    log_warning("Failed to force a key frame. error {}", error.message());
  }
}

}  // namespace recorder
