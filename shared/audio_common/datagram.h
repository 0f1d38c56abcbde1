// The way to a UNIX datagram socket, as systemd takes notifications and log records. Any thread may send.
#pragma once

#include <expected>
#include <string_view>
#include <sys/socket.h>
#include <sys/un.h>
#include <system_error>

#include "base/file_descriptor.h"

namespace audio_common {

// Its own socket is made once: a process that has run out of descriptors can still send.
class DatagramSender {
 public:
  // A path that begins with "@" is an abstract address. Without a usable path every send fails.
  explicit DatagramSender(std::string_view path);
  std::expected<void, std::error_code> send(std::string_view message) const;

 private:
  base::FileDescriptor socket_;
  sockaddr_un address_{.sun_family = AF_UNIX, .sun_path = {}};
  socklen_t length_ = 0;
};

// For who sends seldom.
inline std::expected<void, std::error_code> send_datagram(std::string_view path, std::string_view message) {
  return DatagramSender(path).send(message);
}

}  // namespace audio_common
