// Where the packets of a track stand in time. One of them may come without a time, or with a wrong one: the pre-buffer
// would take it, or all that follow it, for late by far, and end the recording.
#pragma once

#include <cstdint>
#include <optional>

#include "recorder/readers/readerkit/packet.h"

namespace recorder::kfp {

class TimeLine {
 public:
  // Mends the packet's time and its duration, which tells where the next one stands. False while there is nothing yet
  // to go by.
  bool place(AVPacket& packet);

 private:
  std::optional<std::int64_t> end_;  // of the last packet
  std::int64_t usual_duration_ = 0;
};

}  // namespace recorder::kfp
