// Center scheduling's messages on their way to the external broker. The service owns the queue; center scheduling
// fills and empties it, on the loop's thread.
#pragma once

#include <string>

#include "audio_common/task.h"

namespace zoa_edge_api {

struct OutgoingMessage {
  std::string topic;
  std::string payload;
};

using OutgoingQueue = audio_common::Channel<OutgoingMessage>;
inline constexpr std::size_t outgoing_queue_bound = 100;

}  // namespace zoa_edge_api
