// The pre-buffer, the writer, the recording thread and the outputs, as C sees them.
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/outputs/media_receiver.h"
#include "recorder/takebox_av/outputs/single_upload.h"
#include "recorder/takebox_av/outputs/track_description.h"
#include "recorder/takebox_av/recording/recording_control.h"
#include "recorder/takebox_av/takebox_av.h"

using namespace recorder;

namespace {

template <class T>
void give(T* out, std::type_identity_t<T> value) {
  if (out) *out = value;
}

output_interface* released(glib_support::Result<OwnedOutput> output, GError** error) {
  if (!output) set_error(error, output.error());
  return output ? output->release() : nullptr;
}

const takebox_av_parameters& parameters_of(output_interface* media) {
  return static_cast<MediaReceiver*>(media)->parameters();
}

}  // namespace

PacketBuffer* rpb_create(gint64 pre_duration_us, gint64 max_size, int stream_count, gboolean pre_buffering,
                         MemoryControl* mem_ctrl) {
  return new PacketBuffer(pre_duration_us, max_size, stream_count, pre_buffering, mem_ctrl);
}
void rpb_destroy(PacketBuffer* rpb) { delete rpb; }
void rpb_set_max_streams(PacketBuffer* rpb, int count) { rpb->set_max_streams(count); }
void rpb_set_max_size(PacketBuffer* rpb, gint64 bytes) { rpb->set_max_size(bytes); }
void rpb_starting_recording(PacketBuffer* rpb) { rpb->starting_recording(); }
void rpb_push_packet(PacketBuffer* rpb, AVPacket* packet, int stream) { rpb->push(Packet(packet), stream); }
AVPacket* rpb_pop_packet(PacketBuffer* rpb) { return rpb->pop().value_or(nullptr).release(); }
gint64 rpb_get_duration(PacketBuffer* rpb) { return rpb->figures().duration_us; }
gint64 rpb_get_size(PacketBuffer* rpb) { return rpb->figures().size; }
gint64 rpb_get_extra_wait_time(PacketBuffer* rpb) { return rpb->extra_wait(); }
gboolean rpb_received_eos(PacketBuffer* rpb) { return rpb->received_eos(); }

void rpb_get_stats(PacketBuffer* rpb, gint64* duration, gint64* size, gint64* target_duration,
                   gboolean* pre_buffering) {
  const BufferFigures figures = rpb->figures();
  give(duration, figures.duration_us);
  give(size, figures.size);
  give(target_duration, figures.target_duration_us);
  give(pre_buffering, figures.pre_buffering);
}

SegmentWriter* takebox_av_data_create(int stream_count, GHashTable* video_settings, GHashTable* audio_settings,
                                      output_interface* output, media_stats_ops* stats_mgr,
                                      takebox_av_parameters* parameters) {
  return new SegmentWriter(stream_count, video_settings, audio_settings, *output, stats_mgr, *parameters);
}
void takebox_av_data_free(SegmentWriter* writer) { delete writer; }
gboolean takebox_av_start_new_segment(SegmentWriter* writer, AVPacket* first) {
  return writer->start_new_segment(*first);
}
gboolean takebox_av_has_segment(SegmentWriter* writer) { return writer->has_segment(); }
gboolean takebox_av_has_recording(SegmentWriter* writer) { return writer->has_recording(); }
const char* takebox_av_encryption_type_str(SegmentWriter* writer) { return writer->encryption_type(); }

gboolean takebox_av_create_recording_entry(SegmentWriter* writer, const AVPacket* first, takebox_av_parameters*,
                                           PacketBuffer* rpb) {
  return writer->create_recording_entry(*first, rpb ? rpb_get_duration(rpb) : 0);
}

void takebox_av_set_stop_callback(SegmentWriter* writer, output_stop_callback callback, gpointer data) {
  writer->set_stop_callback(callback, data);
}

gboolean takebox_av_check_if_end_segment(SegmentWriter* writer, const AVPacket* packet, takebox_av_parameters*,
                                         gboolean* key_frame_needed, gboolean* end_here, gboolean* hard_limit,
                                         gboolean* by_duration) {
  const SegmentEnd end = writer->check_if_end_segment(*packet);
  give(by_duration, end.by_duration);
  if (end.due && is_key_frame(*packet)) {
    *end_here = true;
    *hard_limit = end.hard;
  } else if (end.due && end.hard) {
    *key_frame_needed = true;
  }
  return true;
}

gboolean takebox_av_write_frame(SegmentWriter* writer, AVPacket* packet, AVRational time_base) {
  return writer->write_frame(*packet, time_base);
}

gboolean takebox_av_end_current_segment(SegmentWriter* writer, takebox_av_parameters*, gboolean final,
                                        gint64* duration) {
  const auto ended = writer->end_current_segment(final);
  if (ended) give(duration, *ended);
  return ended.has_value();
}

gboolean takebox_av_end_recording(SegmentWriter* writer) {
  writer->end_recording();
  return true;
}

gboolean takebox_av_get_media_total_size(SegmentWriter* writer, guint64* in_memory, guint64* total) {
  const auto size = writer->media_size();
  if (!size) return false;
  give(in_memory, size->in_memory);
  give(total, size->total);
  return true;
}

RecordingControl* recording_control_create() { return new RecordingControl; }
void recording_control_free(RecordingControl* control) { delete control; }

gboolean recording_control_start_recording(takebox_av_parameters* parameters, RecordingControl* control,
                                           GError** error) {
  const auto started = control->start_recording(*parameters);
  if (!started) set_error(error, started.error());
  return started.has_value();
}

void recording_control_segment_sent(gpointer rc) {
  g_assert(rc != NULL);
  static_cast<RecordingControl*>(rc)->segment_sent();
}

void recording_control_on_stop(guint32 kind, gpointer parameters) {
  StopState(*static_cast<takebox_av_parameters*>(parameters)).stop_for_output(kind);
}

output_interface* interface_single_upload_init(takebox_av_parameters* parameters, GError** error) {
  return released(SingleUpload::create(*parameters), error);
}

output_interface* interface_media_init(takebox_av_parameters* parameters, GError** error) {
  return released(MediaReceiver::create(*parameters), error);
}

gboolean interface_media_ready_for_shutdown(output_interface* media) { return media->ready_for_shutdown(media); }

char* interface_media_mime_type(output_interface* media, gboolean video, gboolean audio) {
  return g_strdup(mime_type(parameters_of(media), {video != 0, audio != 0}).c_str());
}

char* interface_media_codecs_string(output_interface* media, const char* token) {
  const auto suffix = codec_suffix(parameters_of(media), token);
  return suffix ? g_strdup(suffix->c_str()) : nullptr;
}

GVariant* interface_media_track_attributes(output_interface* media, gboolean video, gboolean audio) {
  glib_support::Packing packing;
  return glib_support::BusValue<Attributes>::pack(packing,
                                                  track_attributes(parameters_of(media), {video != 0, audio != 0}));
}
