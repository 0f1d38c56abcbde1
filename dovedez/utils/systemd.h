// What the program tells systemd, and asks of it. A notification that fails is only logged.
#pragma once

#include <expected>
#include <string>

#include "dovedez/runtime.h"

namespace dovedez::utils {

// The client's state. The detect personality reads the texts back from the client's unit.
enum class NotifyStatus : std::uint8_t {
  Connecting = 1,
  Connected,
  Stopping,
  Uploading,
  UploadErrorRetrying,
  UploadErrorTooManyRetries,
};
std::optional<NotifyStatus> status_named(std::string_view text);

// main calls it before any thread or child exists.
void take_notify_socket();

void notify_status(NotifyStatus status);
void notify_ready();
void notify_stopping();

// Asks systemctl ten times a second, without a limit of its own.
Task<std::expected<void, std::string>> wait_for_unit_state(Clock& clock, const char* unit, std::string_view wanted);

}  // namespace dovedez::utils
