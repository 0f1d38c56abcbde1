/* libtakebox_av: the recorder. The program is one call of takebox_av_program; the rest are its parts.
 * Times and durations are microseconds. What is returned as new is released with g_free, or its type's own function. */
#ifndef TAKEBOX_AV_H
#define TAKEBOX_AV_H

#include "parameters.h"

G_BEGIN_DECLS

#include <libavcodec/packet.h>

typedef struct takebox_av_data takebox_av_data;
typedef struct recording_control recording_control;
typedef struct encryption_data encryption_data;

/* Makes one recording and returns the exit status. Once for a process: it takes over its signals, log and user. */
int takebox_av_program(int argc, char** argv);

/* The packet pre-buffer. Any thread may call. */
recording_packet_buffer* rpb_create(gint64 pre_duration_us, gint64 max_size, int stream_count, gboolean pre_buffering,
                                    rec_mem_ctrl* mem_ctrl);
void rpb_destroy(recording_packet_buffer* rpb);
void rpb_set_max_streams(recording_packet_buffer* rpb, int count);
void rpb_set_max_size(recording_packet_buffer* rpb, gint64 bytes);
void rpb_starting_recording(recording_packet_buffer* rpb);
/* Takes the packet over; NULL ends the stream. */
void rpb_push_packet(recording_packet_buffer* rpb, AVPacket* packet, int stream);
/* Waits for the next packet, which is the caller's; NULL when a stream has ended, or a change of the stop state has
 * ended the wait. */
AVPacket* rpb_pop_packet(recording_packet_buffer* rpb);
gint64 rpb_get_duration(recording_packet_buffer* rpb);
gint64 rpb_get_size(recording_packet_buffer* rpb);
gint64 rpb_get_extra_wait_time(recording_packet_buffer* rpb);
/* Each result may be left out. */
void rpb_get_stats(recording_packet_buffer* rpb, gint64* duration, gint64* size, gint64* target_duration,
                   gboolean* pre_buffering);
gboolean rpb_received_eos(recording_packet_buffer* rpb);

/* The segment writer, for one thread. The order: create, create_recording_entry, set_stop_callback; for each segment
 * start_new_segment, check_if_end_segment and write_frame, end_current_segment; end_recording, free. */
takebox_av_data* takebox_av_data_create(int stream_count, GHashTable* video_settings, GHashTable* audio_settings,
                                        output_interface* output, media_stats_ops* stats_mgr,
                                        takebox_av_parameters* parameters);
void takebox_av_data_free(takebox_av_data* writer);
gboolean takebox_av_create_recording_entry(takebox_av_data* writer, const AVPacket* first,
                                           takebox_av_parameters* parameters, recording_packet_buffer* rpb);
void takebox_av_set_stop_callback(takebox_av_data* writer, output_stop_callback callback, gpointer data);
gboolean takebox_av_start_new_segment(takebox_av_data* writer, AVPacket* first);
/* key_frame_needed and end_here are only ever set, and hard_limit is written with end_here. by_duration may be NULL. */
gboolean takebox_av_check_if_end_segment(takebox_av_data* writer, const AVPacket* packet,
                                         takebox_av_parameters* parameters, gboolean* key_frame_needed,
                                         gboolean* end_here, gboolean* hard_limit, gboolean* by_duration);
/* The packet is left empty. */
gboolean takebox_av_write_frame(takebox_av_data* writer, AVPacket* packet, AVRational time_base);
gboolean takebox_av_end_current_segment(takebox_av_data* writer, takebox_av_parameters* parameters, gboolean final,
                                        gint64* duration);
gboolean takebox_av_end_recording(takebox_av_data* writer);
gboolean takebox_av_has_segment(takebox_av_data* writer);
gboolean takebox_av_has_recording(takebox_av_data* writer);
gboolean takebox_av_get_media_total_size(takebox_av_data* writer, guint64* in_memory, guint64* total);
const char* takebox_av_encryption_type_str(takebox_av_data* writer);

/* The recording thread. It quits the parameters' main loop when it is done; freeing the control waits for it. */
recording_control* recording_control_create(void);
gboolean recording_control_start_recording(takebox_av_parameters* parameters, recording_control* control,
                                           GError** error);
void recording_control_free(recording_control* control);
void recording_control_segment_sent(gpointer control);
void recording_control_on_stop(guint32 kind, gpointer parameters);

/* The outputs, released through their `free`. */
output_interface* interface_single_upload_init(takebox_av_parameters* parameters, GError** error);
output_interface* interface_media_init(takebox_av_parameters* parameters, GError** error);
gboolean interface_media_ready_for_shutdown(output_interface* media);
char* interface_media_mime_type(output_interface* media, gboolean video, gboolean audio);
/* What follows a codec's token in the MIME type, or NULL. */
char* interface_media_codecs_string(output_interface* media, const char* token);
/* A floating a{ss}. */
GVariant* interface_media_track_attributes(output_interface* media, gboolean video, gboolean audio);

/* What a stream's "extradata" says. */
gboolean h264_get_profile_flags_level(GHashTable* settings, guint8* profile, guint8* flags, guint8* level);
gboolean aac_get_audio_object_type(GHashTable* settings, guint8* object_type);
gboolean av1_get_codec_parameters_from_extra_data(GHashTable* settings, guint8* profile, guint8* level, char* tier,
                                                  guint8* bit_depth);

/* Content encryption. A writer whose parameters ask for it has its encryption data from the start. */
gboolean encryption_data_create(takebox_av_data* writer);
encryption_data** takebox_av_encryption_data(takebox_av_data* writer);
void encryption_data_free(encryption_data** field);
/* Renews the key when that is due, and makes the protection-system records of the segments that follow. */
gboolean update_encryption_and_add_side_data(takebox_av_data* writer);
const guint8* encryption_data_get_cek(const encryption_data* data);
guint32 encryption_data_get_cek_size(const encryption_data* data);
const guint8* encryption_data_get_cek_id(const encryption_data* data);
guint32 encryption_data_get_cek_id_size(const encryption_data* data);
guint8* generate_random_bytes(gsize count);
guint8* generate_uuid(void);
char* binary_to_hex_string(const guint8* bytes, gsize count);
/* In these three `count` may be NULL. The last two demand a valid text. */
gboolean is_string_valid_hex(const char* text, gsize* count);
guint8* hex_string_to_binary(const char* text, gsize* count);
guint8* uuid_to_binary(const char* text, gsize* count);

/* Utilities. */
gboolean should_audio_be_used(const char* stream_options);
char* get_serial_number(void);
GHashTable* utility_split_options(const char* options);
/* The log prefix; the first one stays. */
void rodod_av_create(const char* prefix);
const char* rodod_av_prefix(void);
void rodod_av_free(void);
/* Runs the function in the default main context, and returns when it has run. */
void gmain_loop_wait_for_func(GSourceFunc function, gpointer data);
gboolean file_exists(const char* file);
gboolean g_file_test_wrapper(const char* path, GFileTest test);
int socket_wrapper(int domain, int type, int protocol);
int close_wrapper(int fd);
gint64 g_get_monotonic_time_wrapper(void);
void overwrite_str(char* text);
void overwrite_data(void* bytes, gsize length);
gboolean string_has_content(const char* text);
GDateTime* datetime_from_unix(gint64 microseconds);
guint g_strv_length_null(char** texts);
gboolean string_rm_char(char** text, char character);

G_END_DECLS

#endif
