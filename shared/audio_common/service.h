// What a service settles with systemd: readiness and watchdog, the socket it was passed, and the
// account it runs under.
#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "base/file_descriptor.h"

namespace audio_common {

// NOTIFY_SOCKET and WATCHDOG_USEC as systemd set them.
struct NotifyEnvironment {
  std::optional<std::string> socket;
  std::optional<std::string> watchdog_usec;
};
// Reads both and removes them, so that no child process takes itself for the service. main calls it
// before any thread exists: the environment must not change later.
NotifyEnvironment take_notify_environment();

// Sends "READY=1", then "WATCHDOG=1" at once and at every half of the time-out; runs as long as the
// service does, or ends when systemd expects nothing. A notification that can't be sent ends the process.
Task<> watchdog_kicker(NotifyEnvironment environment, Clock& clock = system_clock());

// The listening UNIX socket bound to this path that systemd passed, set close-on-exec; empty when
// there is none. To be taken once; main calls it before its tasks start.
base::FileDescriptor systemd_listener(std::string_view path);

// Whether the process runs as exactly this user and group; the error says what differs.
std::expected<void, std::string> check_user_and_group(const std::string& user, const std::string& group);

}  // namespace audio_common
