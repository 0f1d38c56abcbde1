// Connects to a web-radio station, for as long as it takes.
#pragma once

#include <memory>

#include "audio_common/clock.h"
#include "http/client.h"
#include "trackvault/player/feedback.h"
#include "trackvault/tk_shared/player_messages.h"

namespace trackvault::player {

struct StationConnection {
  std::unique_ptr<http::Download> body;
  std::size_t metadata_interval;  // bytes of sound between two titles; 0: the station sends none
};

// Tries until the station answers as it should, with waits of 1, 2, 4 ... 60 seconds in between, and reports
// every step. Ends with a connection or by cancellation.
audio_common::Task<StationConnection> connect_to_station(http::Client& client, audio_common::Clock& clock,
                                                         const tk_shared::get_next_reply::Stream& stream,
                                                         Feedback& feedback);

}  // namespace trackvault::player
