// One message to a UNIX datagram socket, as systemd takes notifications and log records. Any thread may send.
#pragma once

#include <expected>
#include <string_view>
#include <system_error>

namespace audio_common {

// A path that begins with "@" is an abstract address.
std::expected<void, std::error_code> send_datagram(std::string_view path, std::string_view message);

}  // namespace audio_common
