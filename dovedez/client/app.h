// The client of the accessory's application: one task that owns the link from then on. It polls, turns clicks into
// events, and carries out the commands of its handles.
#pragma once

#include "dovedez/client/handle.h"
#include "dovedez/protocol/link.h"

namespace dovedez::client {

struct AppClientConfig {
  protocol::Link& link;
  std::optional<std::uint32_t> baud_rate;
  std::optional<std::chrono::milliseconds> poll_period;
};

// The lock follows the user's configuration file.
ClientHandle start_app_client(Runtime& runtime, const AppClientConfig& config);
ClientHandle start_app_client(Runtime& runtime, const AppClientConfig& config, zeva::DeviceLock lock,
                              Channel<zeva::DeviceLock>& lock_changes);

}  // namespace dovedez::client
