/* libpipelink: typed messages between two processes, over a FIFO for each direction.
 *
 * A message is three little-endian numbers of 32 bits (its type, the length of its payload's GVariant type text, the
 * length of the payload's data), then that text without a NUL and the serialised value. Without a payload both lengths
 * are 0. The callback runs on the default main context; one thread at a time may write. The process must ignore
 * SIGPIPE. */
#ifndef PIPELINK_H
#define PIPELINK_H

#include <glib.h>

G_BEGIN_DECLS

typedef struct pipelink pipelink;

/* `payload` may be NULL, and is the callback's to release. With an error the peer has gone or sent nonsense, and no
 * further call follows. The callback must not close the link. */
typedef void (*pipelink_callback)(pipelink* link, GVariant* payload, int type, gpointer user_data, const GError* error);

/* `flags` is 0. The opening waits at most `timeout_s` for the peer to read, and so does every write. */
pipelink* pipelink_open(const char* out_fifo, const char* in_fifo, pipelink_callback callback, gpointer user_data,
                        int flags, int timeout_s, GError** error);
/* Takes a floating payload over; it may be NULL. After one failure all writes fail. */
gboolean pipelink_write_gvariant(pipelink* link, GVariant* payload, int type, GError** error);
gboolean pipelink_close(pipelink* link);

G_END_DECLS

#endif
