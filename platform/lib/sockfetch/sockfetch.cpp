#include "sockfetch.h"

#include <systemd/sd-daemon.h>

GSocket* find_uds_socket_from_systemd(const char* path, int listening, GError** error) {
  const int count = sd_listen_fds(0);
  if (count < 0) g_set_error_literal(error, G_IO_ERROR, g_io_error_from_errno(-count), g_strerror(-count));
  for (int fd = SD_LISTEN_FDS_START; fd < SD_LISTEN_FDS_START + count; ++fd) {
    if (sd_is_socket_unix(fd, SOCK_STREAM, listening, path, 0) > 0) return g_socket_new_from_fd(fd, error);
  }
  return nullptr;
}
