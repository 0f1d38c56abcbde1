#include "recorder/readers/kfp_reader/daemon_socket.h"

#include <glib.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace recorder::kfp {

Result<DaemonSocket> DaemonSocket::connect(const char* path, GiveUp give_up) {
  DaemonSocket self;
  self.give_up_ = std::move(give_up);
  self.socket_ = base::FileDescriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const int fd = self.socket_.get();
  const timeval step{.tv_sec = 0, .tv_usec = 200'000};
  if (fd < 0 || setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &step, sizeof step) != 0 ||
      setsockopt(fd, SOL_SOCKET, SO_SNDTIMEO, &step, sizeof step) != 0) {
    return failure("Failed to create KFP socket: {}", g_strerror(errno));
  }
  sockaddr_un address{.sun_family = AF_UNIX};
  g_strlcpy(address.sun_path, path, sizeof address.sun_path);
  while (::connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
    if (auto retry = self.may_retry(); !retry)
      return failure("Failed to connect to KFP socket '{}': {}", path, retry.error());
  }
  return self;
}

Result<> DaemonSocket::send(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t sent = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent >= 0) {
      bytes.remove_prefix(sent);
    } else if (auto retry = may_retry(); !retry) {
      return retry;
    }
  }
  return {};
}

Result<> DaemonSocket::receive_all(void* buffer, std::size_t count, int flags) {
  for (std::size_t done = 0;;) {
    const ssize_t received = recv(socket_.get(), static_cast<char*>(buffer) + done, count - done, flags);
    if (received == 0) return failure("Connection closed");
    if (received > 0) {
      if ((done += received) == count) return {};
      errno = EAGAIN;  // a daemon that trickles is given up on like one that is silent
    }
    if (auto retry = may_retry(); !retry) return retry;
  }
}

Result<> DaemonSocket::may_retry() const {
  if (errno != EINTR && errno != EAGAIN) return std::unexpected(g_strerror(errno));
  if (give_up_()) return failure("Socket I/O timed out");
  return {};
}

}  // namespace recorder::kfp
