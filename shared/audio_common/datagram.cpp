#include "audio_common/datagram.h"

#include <cerrno>
#include <cstddef>

namespace audio_common {

DatagramSender::DatagramSender(std::string_view path) : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
  if (path.empty() || path.size() >= sizeof address_.sun_path) return;
  path.copy(address_.sun_path, path.size());
  // "@" stands for the zero byte of an abstract address, whose length counts.
  if (path[0] == '@') address_.sun_path[0] = 0;
  length_ = offsetof(sockaddr_un, sun_path) + path.size() + (path[0] != '@');
}

std::expected<void, std::error_code> DatagramSender::send(std::string_view message) const {
  while (::sendto(socket_.get(), message.data(), message.size(), MSG_NOSIGNAL,
                  reinterpret_cast<const sockaddr*>(&address_), length_) < 0)
    if (errno != EINTR) return std::unexpected(std::error_code(errno, std::generic_category()));
  return {};
}

}  // namespace audio_common
