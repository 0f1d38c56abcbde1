#include "recorder/takebox_av/recording/recording_control.h"

#include <algorithm>
#include <malloc.h>
#include <thread>
#include <utility>

#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/common/key_frames.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/common/trigger.h"
#include "recorder/takebox_av/recording/manager_link.h"
#include "recorder/takebox_av/takebox_av.h"

using namespace recorder;
using namespace std::chrono_literals;
using Phase = StopState::Phase;

namespace {

constexpr AVRational microseconds{1, 1'000'000};
constexpr auto statistics_period = 5s;
// However short the post duration is, a pause of this length doesn't count as a reader that has fallen silent.
constexpr std::chrono::milliseconds least_patience = 1s;

}  // namespace

glib_support::Result<> RecordingControl::start_recording(takebox_av_parameters& parameters) {
  return thread_.start(
      nullptr, [this, &parameters] { run(parameters); }, [&parameters] { g_main_loop_quit(parameters.main_loop); });
}

void RecordingControl::run(takebox_av_parameters& parameters) {
  parameters_ = &parameters;
  create_writers();
  glib_support::ErrorOut error;
  if (parameters.output->wait_for_startup(parameters.output, &parameters, error)) {
    while (report_to_manager() && (stop().pre_buffering() ? pre_buffer() : record_next_packet())) trim_heap();
  } else {
    log_error("Failed to start recording file manager, {}", error.message());
  }
  end();
}

void RecordingControl::create_writers() {
  const StreamSettings video = parameters_->video_settings, audio = parameters_->audio_settings;
  stream_count_ = std::min<std::uint32_t>(parameters_->stream_count, bool(video) + bool(audio));
  std::lock_guard guard(writers_lock_);
  const auto add = [this](int streams, StreamSettings video, StreamSettings audio) {
    writers_.push_back(std::make_unique<SegmentWriter>(streams, video, audio, *parameters_->output,
                                                       parameters_->stats_mgr, *parameters_));
  };
  if (parameters_->separate_tracks && stream_count_ > 1) {
    add(1, video, {});
    add(1, {}, audio);
  } else {
    add(stream_count_, video, audio);
  }
}

void RecordingControl::end() {
  for (const auto& writer : writers_) {
    if (!writer->has_recording()) continue;
    writer->end_current_segment(true);
    if (stop().phase() == Phase::Aborting) continue;
    if (writer == writers_.front()) log_info("Ending recording");
    writer->end_recording();
  }
  output_interface* output = parameters_->output;
  output->remove_stop_callback(output);
  while (!output->ready_for_shutdown(output)) std::this_thread::sleep_for(10ms);
  std::lock_guard guard(writers_lock_);
  writers_.clear();
}

std::int64_t RecordingControl::media_size() {
  std::int64_t sum = 0;
  for (const auto& writer : writers_) sum += writer->media_size().value_or(SegmentWriter::MediaSize{}).total;
  return sum;
}

void RecordingControl::segment_sent() {
  std::unique_lock guard(writers_lock_);
  if (writers_.empty()) return;
  const std::int64_t size = media_size();
  guard.unlock();
  if (auto sent = parameters_->mem_ctrl->update_media_size(size, true); !sent) {
    log_warning("Failed to send memory update on sent segment: {}", sent.error().message);
  }
}

bool RecordingControl::report_to_manager() {
  const std::int64_t size = media_size();
  const auto sent = parameters_->mem_ctrl->update_media_size(size, false);
  if (!sent) log_warning("Failed to send size status: {}", sent.error().message);
  if (sent && send_statistics(size)) return true;
  stop().streams_ended();
  return false;
}

bool RecordingControl::send_statistics(std::int64_t media_size) {
  if (!parameters_->send_statistics || !parameters_->stats_mgr || !parameters_->manager_link) return true;
  const auto now = std::chrono::steady_clock::now();
  if (last_statistics_ && now - *last_statistics_ <= statistics_period) return true;
  last_statistics_ = now;

  Statistics statistics{parameters_->packet_buffer->figures(), media_size, 0, segments_};
  for (const auto& writer : writers_) statistics.active_segments += writer->active_segments();
  const auto sent = parameters_->manager_link->send(statistics);
  if (!sent) log_warning("Failed to send message type {} (err {})", "TAKEBOX_AV_STATS", sent.error().message);
  return sent.has_value();
}

void RecordingControl::trim_heap() {
  if (--passes_until_trim_ == 0) passes_until_trim_ = malloc_trim(0) ? 5'000 : 10'000;
}

bool RecordingControl::pre_buffer() {
  std::this_thread::sleep_for(33'333us);
  // In this order: a start signal ends the pre-buffering first, and may then ask for a stop itself.
  const bool ending = parameters_->packet_buffer->received_eos() || stop().phase() != Phase::Running;
  return !(ending && stop().pre_buffering());
}

bool RecordingControl::record_next_packet() {
  std::optional<std::chrono::milliseconds> patience;
  if (stop().phase() == Phase::AfterPostDuration) {
    patience = std::max(std::chrono::milliseconds(parameters_->post_duration_ms), least_patience);
  }
  const auto packet = parameters_->packet_buffer->pop(patience);
  if (packet) {
    // Only stream 0 counts the post duration down, and it may fall silent while the other goes on.
    const bool alone = patience && (*packet)->stream_index != 0;
    without_stream_0_ = alone ? without_stream_0_ + std::chrono::microseconds((*packet)->duration) : 0us;
    if (!alone || without_stream_0_ <= *patience) return record(**packet) && !stop().is_over();
  } else if (packet.error() == PacketBuffer::NoPacket::Woken) {
    return !stop().is_over();
  }

  const bool ended = !packet && packet.error() == PacketBuffer::NoPacket::EndOfStream;
  const char* cause = ended ? "EOS" : "no packet in the post duration";
  log_info("Got {}, stopping recording {}", cause, parameters_->recording_id);
  stop().streams_ended();
  return false;
}

bool RecordingControl::record(AVPacket& packet) {
  const int stream = packet.stream_index;
  const bool too_early = stream != 0 && !writers_.front()->has_recording();  // a recording begins with stream 0
  if (too_early || stream >= stream_count_) return true;

  const bool separate = writers_.size() > 1;
  SegmentWriter& writer = *writers_[separate ? stream : 0];
  if (separate) packet.stream_index = 0;

  if (!writer.has_recording() && !create_recording(writer, packet)) return false;
  // Players place segments by the date that a recording began with: only the next one can have the right date.
  if (writer.is_misdated(packet) && stop().phase() == Phase::Running && is_followed_by_next()) {
    log_info("The clock was set, stopping recording {}", parameters_->recording_id);
    stop().streams_ended();
    return false;
  }
  if (stream == 0 && writer.has_segment() && !end_segments_before(packet)) return false;
  if (!writer.has_segment() && !writer.start_new_segment(packet)) return false;
  if (stream == 0) stop().count_down(packet.duration);
  if (key_frame_needed_) ask_for_key_frame(stream == 0 && is_key_frame(packet));
  if (!writer.write_frame(packet, microseconds)) {
    log_warning("Failed to write frame - aborting recording for {}", parameters_->recording_id);
    stop().recording_failed();
  }
  return true;
}

// As a continuous one is. What a trigger began has that one's time, or a duration before or after it, and would be cut
// short; so would an upload.
bool RecordingControl::is_followed_by_next() const {
  return trigger_of(*parameters_).time_us == -1 && parameters_->pre_duration_ms == 0 &&
         parameters_->post_duration_ms == 0 && !has_content(parameters_->upload_options);
}

bool RecordingControl::create_recording(SegmentWriter& writer, const AVPacket& first) {
  if (!writer.create_recording_entry(first, parameters_->packet_buffer->figures().duration_us)) return false;
  if (&writer == writers_.front().get()) {
    log_info("Create recording, group {}, disk {}, destination {}, encryption {}, start {}",
             or_empty(parameters_->group_id), or_empty(parameters_->storage_id), or_empty(parameters_->destination_id),
             writer.encryption_type(), format_iso8601(writer.start_time()));
  }
  writer.set_stop_callback(recording_control_on_stop, parameters_);
  return true;
}

bool RecordingControl::end_segments_before(const AVPacket& packet) {
  const SegmentEnd end = writers_.front()->check_if_end_segment(packet);
  const bool short_of_memory = parameters_->mem_ctrl->is_over_max();
  if (!end.due && !short_of_memory) return true;
  if (!is_key_frame(packet)) {
    key_frame_needed_ |= end.hard || short_of_memory;
    return true;
  }

  ++(end.by_duration ? segments_.ended_by_duration : segments_.ended_other);
  std::int64_t last = 0;
  for (const auto& writer : writers_) {
    if (!writer->has_segment()) continue;
    const auto duration = writer->end_current_segment(false, packet.dts);
    if (!duration) return false;
    last = *duration;
  }
  segments_.add(last);
  return true;
}

void RecordingControl::ask_for_key_frame(bool is_here) {
  if (is_here) {
    key_frame_needed_ = key_frame_requested_ = false;
  } else if (!std::exchange(key_frame_requested_, true)) {
    force_key_frame(*parameters_);
  }
}
