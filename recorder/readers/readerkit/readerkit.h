/* The contract between the recorder and a reader module, which it loads by file name. The module exports
 * reader_create_parameters and nothing else is asked of it; libreaderkit frees what all records have in common.
 *
 * Packets are reference counted and become the recorder's. Their pts, dts and duration are microseconds; `pos` is the
 * wall-clock time in microseconds since the epoch, or at most 0 if there is none. */
#ifndef READERKIT_H
#define READERKIT_H

#include <glib.h>

G_BEGIN_DECLS

#include <libavcodec/packet.h>

typedef struct reader_parameters reader_parameters;

struct reader_parameters {
  /* The reader's. All run in the main thread, but for read_loop and force_key_frame. */
  gboolean (*start_stream)(const char* options, reader_parameters* reader, GError** error);
  /* Optional, on a thread of its own: hands packets on until `stop` is set, and at last no packet. */
  gpointer (*read_loop)(gpointer reader);
  /* Optional, for a reader without a read loop: the recording ends; pre-buffering ends. */
  void (*stop_notify)(reader_parameters* reader);
  void (*start_notify)(reader_parameters* reader);
  /* Called by the recording thread and by the main loop. */
  gboolean (*force_key_frame)(gpointer data, GError** error);
  gpointer force_key_frame_data;
  void (*free)(reader_parameters* reader);

  /* The recorder's. */
  void (*packet_cb)(gpointer data, AVPacket* packet, int stream_index);
  gpointer packet_cb_data;
  guint32 stop; /* an atomic word */
  guint32 stream_index;
  guint32 pre_duration_ms;
  guint32 pre_buffering;
  const char* log_prefix;

  /* The reader's. A GHashTable for each stream, from text keys to texts; "extradata" points at the bare bytes, of
   * which there are "extradatasize". "mediatype" is "audio" or "video". */
  GList* stream_settings;
  gpointer stream;
  gpointer allocator;
};

G_STATIC_ASSERT(sizeof(reader_parameters) == 13 * sizeof(gpointer) + 16);

/* A module's entry: a new record, or NULL. */
reader_parameters* reader_create_parameters(void);

/* Releases stream_settings, not the record. */
void readerkit_free_common_parameters(reader_parameters* reader);

G_END_DECLS

#endif
