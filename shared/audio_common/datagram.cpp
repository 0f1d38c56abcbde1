#include "audio_common/datagram.h"

#include <cerrno>
#include <cstddef>
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>

#include "base/file_descriptor.h"

namespace audio_common {

std::expected<void, std::error_code> send_datagram(std::string_view path, std::string_view message) {
  const auto failure = [](int error) { return std::unexpected(std::error_code(error, std::generic_category())); };
  sockaddr_un address{.sun_family = AF_UNIX};
  if (path.empty() || path.size() >= sizeof address.sun_path) return failure(EINVAL);
  std::memcpy(address.sun_path, path.data(), path.size());
  // "@" stands for the zero byte of an abstract address, whose length counts.
  if (path[0] == '@') address.sun_path[0] = 0;
  const socklen_t length = offsetof(sockaddr_un, sun_path) + path.size() + (path[0] != '@');

  const base::FileDescriptor socket(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  if (!socket) return failure(errno);
  while (::sendto(socket.get(), message.data(), message.size(), MSG_NOSIGNAL,
                  reinterpret_cast<const sockaddr*>(&address), length) < 0)
    if (errno != EINTR) return failure(errno);
  return {};
}

}  // namespace audio_common
