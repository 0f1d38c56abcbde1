// The audio routing service, as far as a player needs it: it names the sound device for the player's source, and
// forgets the source when it restarts.
#pragma once

#include <dbus/dbus.h>
#include <expected>
#include <string>

#include "audio_common/task.h"
#include "base/owned.h"

namespace trackvault::player {

class RoutingService {
 public:
  // Blocks. Gives the sound device to play on; the error is a text for standard error.
  std::expected<std::string, std::string> register_source(const std::string& player_id);

  // Loop thread. Ends when another process has taken the service's place since the registration began, or when the
  // bus is lost, which would tell of it.
  audio_common::Task<> replaced();

 private:
  bool watch();

  base::Owned<DBusConnection, dbus_connection_unref> bus_;
};

}  // namespace trackvault::player
