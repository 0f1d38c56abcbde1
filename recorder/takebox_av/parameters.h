/* The one record that describes the recording of a takebox_av process, and the tables through which the recording
 * reaches its output. The program fills the record before any other thread starts and owns what it points to. From then
 * on it is constant, but for the stop state and what a start message replaces. */
#ifndef TAKEBOX_AV_PARAMETERS_H
#define TAKEBOX_AV_PARAMETERS_H

#include <glib.h>

G_BEGIN_DECLS

typedef struct takebox_av_parameters takebox_av_parameters;
typedef struct output_interface output_interface;
typedef struct media_stats_ops media_stats_ops;
typedef struct recording_packet_buffer recording_packet_buffer;
typedef struct pipelink_lock_pair pipelink_lock_pair;
typedef struct rec_mem_ctrl rec_mem_ctrl;

enum { ENCRYPTION_TYPE_NONE = 0, ENCRYPTION_TYPE_FIXED = 1, ENCRYPTION_TYPE_ROTATING = 2 };
enum { STOP_MODE_POST_DURATION = 0, STOP_MODE_NOW = 1, STOP_MODE_ABORT = 2 };

struct takebox_av_parameters {
  const char* recording_id;
  const char* group_id; /* may be NULL, as may the storage's and the destination's id */
  const char* storage_id;
  const char* stream_options; /* for the readers: without the media receiver's address */
  const char* stream_options_raw;
  const char* event_name; /* a start message replaces these three */
  const char* trigger_name;
  gint64 trigger_time_us; /* since the epoch; -1: none */
  guint32 pre_duration_ms;
  guint32 post_duration_ms;
  guint64 max_retention_time_s;
  const char* container_format;
  guint32 is_cmaf;
  gint32 latency_ms; /* has no effect */
  gint32 stop_on_start;
  gint32 force_duration_s; /* 0: not forced */
  guint64 span_duration_s;
  const char* destination_id;
  guint64 segment_duration_min_s, segment_duration_desired_s, segment_duration_max_s;
  guint64 segment_size_min, segment_size_desired, segment_size_max;
  GMainLoop* main_loop;
  const char* serial_number; /* NULL when a network device is recorded */
  GHashTable* video_settings;
  gboolean (*force_key_frame)(gpointer data, GError** error); /* called by the recording thread and the main loop */
  gpointer force_key_frame_data;
  GHashTable* audio_settings;
  guint32 stream_count;
  guint32 separate_tracks; /* every stream has a writer of its own */
  recording_packet_buffer* packet_buffer;

  /* The stop state: atomic words, of which the first two change as one. */
  union {
    struct {
      guint32 stop_requested;
      guint32 stop_mode;
    };
    guint64 stop_word;
  };
  guint32 pre_buffering;
  gint64 stop_delay_us; /* media that is still to be recorded */

  output_interface* output;
  const char* path_prefix;
  const char* path_postfix;
  pipelink_lock_pair* manager_link; /* may be NULL */
  media_stats_ops* stats_mgr;       /* NULL with the single upload */
  guint32 send_statistics;
  rec_mem_ctrl* mem_ctrl;
  void (*segment_sent)(gpointer data);
  gpointer segment_sent_data;

  guint32 content_encryption_type;
  char** encryption_certs; /* these lists end with NULL, or are NULL */
  char** encryption_public_keys;
  char** encryption_public_key_ids;
  guint64 rotating_key_duration_s;
  const char* fixed_key_hex;
  const char* fixed_key_id;
  const char* upload_options;
};

/* `kind` is a stop mode. */
typedef void (*output_stop_callback)(guint32 kind, gpointer data);

/* Where segments go. A client id names a track and belongs to the output; other texts are the caller's to g_free. */
struct output_interface {
  gpointer reserved;
  void (*set_stop_callback)(output_interface* output, output_stop_callback callback, gpointer data);
  void (*remove_stop_callback)(output_interface* output);
  gboolean (*ready_for_shutdown)(output_interface* output);
  gboolean (*wait_for_startup)(output_interface* output, takebox_av_parameters* parameters, GError** error);
  const char* (*create_recording)(output_interface* output, takebox_av_parameters* parameters,
                                  GHashTable* video_settings, GHashTable* audio_settings, GDateTime* start,
                                  GError** error);
  gboolean (*set_recording_stop_time)(output_interface* output, const char* client_id, GDateTime* stop);
  /* Hands the segment over. */
  gboolean (*set_segment_stop_time)(output_interface* output, const char* client_id, GDateTime* end, gboolean final);
  char* (*start_new_segment)(output_interface* output, const char* client_id, GDateTime* start);
  /* A descriptor is named "fd:N", and stays the output's. */
  char* (*get_segment_filename)(output_interface* output, const char* client_id, gboolean* is_descriptor);
  void (*segment_sent)(gpointer data);
  gpointer segment_sent_data;
  void (*start_callback)(gpointer context); /* these two may be NULL */
  gpointer start_context;
  void (*stop_callback)(gpointer context);
  gpointer stop_context;
  void (*free)(output_interface* output);
};

/* What an output knows of the segments that have not been accepted yet. */
struct media_stats_ops {
  void (*set_segment_size)(output_interface* output, const char* client_id, guint64 bytes);
  gboolean (*get_active_segments_size)(output_interface* output, const char* client_id, guint64* in_memory,
                                       guint64* total);
  gboolean (*get_nbr_active_segments)(output_interface* output, const char* client_id, guint32* count);
  void (*free)(media_stats_ops* table); /* called by the output when it is freed itself */
};

G_STATIC_ASSERT(sizeof(gpointer) != 8 || sizeof(takebox_av_parameters) == 392);
G_STATIC_ASSERT(sizeof(output_interface) == 17 * sizeof(gpointer));

G_END_DECLS

#endif
