/* libsockfetch: the sockets that systemd has passed to a service. */
#ifndef SOCKFETCH_H
#define SOCKFETCH_H

#include <gio/gio.h>

G_BEGIN_DECLS

/* The UNIX stream socket with this path, as a new reference that owns the descriptor; NULL when none was passed, which
 * is no error. `listening`: 1 for one that listens, 0 for one that doesn't, -1 for either. */
GSocket* find_uds_socket_from_systemd(const char* path, int listening, GError** error);

G_END_DECLS

#endif
