#include "recorder/takebox_av/segments/segment_writer.h"

#include <algorithm>
#include <utility>

#include "glib_support/error.h"
#include "glib_support/handles.h"
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/encryption/encryption_data.h"

using namespace recorder;
using glib_support::Text;

SegmentWriter::takebox_av_data(int stream_count, StreamSettings video, StreamSettings audio, output_interface& output,
                               media_stats_ops* stats, takebox_av_parameters& parameters)
    : video_(video),
      audio_(audio),
      output_(output),
      stats_(stats),
      parameters_(parameters),
      ends_(std::max(stream_count, 1)) {
  parameters.is_cmaf = std::string_view(parameters.container_format) == "cmaf";
  if (parameters.content_encryption_type != ENCRYPTION_TYPE_NONE) create_encryption_data();
}

SegmentWriter::~takebox_av_data() { delete encryption_; }

bool SegmentWriter::create_encryption_data() {
  delete std::exchange(encryption_, EncryptionData::create(parameters_).release());
  return encryption_;
}

bool SegmentWriter::create_recording_entry(const AVPacket& first, std::int64_t buffered) {
  // Reordered frames may have sound beside them from before the first is shown, and players skip what lies before 0.
  origin_ = video_ && audio_ ? first.dts : first.pts;
  begin_ = first.dts;
  std::ranges::fill(ends_, begin_);
  start_time_ = first.pos;
  if (first.pos > 0) {
    clock_ahead_ = first.pos - first.dts;
  } else {
    start_time_ = g_get_real_time() - (buffered + first.duration);
    log_info("Got no stream custom time, using fallback time");
  }
  glib_support::ErrorOut error;
  client_id_ = output_.create_recording(&output_, &parameters_, video_.table(), audio_.table(),
                                        date_time_of(start_time_).get(), error);
  if (!client_id_) log_warning("Failed to create recording entry {}", error.message());
  return client_id_;
}

void SegmentWriter::set_stop_callback(output_stop_callback callback, void* data) {
  output_.set_stop_callback(&output_, callback, data);
}

bool SegmentWriter::start_new_segment(AVPacket& first) {
  const Text name(output_.start_new_segment(&output_, client_id_, date_time_of(start_time_).get()));
  if (!name) return false;
  segment_name_ = name.get();
  gboolean is_descriptor = false;
  const Text file_name(output_.get_segment_filename(&output_, client_id_, &is_descriptor));
  segment_ = Segment::begin(parameters_,
                            {file_name.get(), is_descriptor != 0, video_, audio_, ++segment_count_,
                             start_time_ + first.dts - begin_, encryption_, stage_},
                            first);
  return segment_ != nullptr;
}

// Set back, the clock ends nothing: the next recording would begin before the end of this one, and whoever plays the
// group would miss it.
bool SegmentWriter::is_misdated(const AVPacket& next) const {
  const std::int64_t ahead = next.pos - next.dts;
  return clock_ahead_ && next.pos > 0 && ahead > *clock_ahead_ && clock_was_set(*clock_ahead_, ahead);
}

SegmentEnd SegmentWriter::check_if_end_segment(const AVPacket& next) const {
  return check_segment_end(parameters_, next.dts - begin_, segment_ ? segment_->bytes() : 0);
}

bool SegmentWriter::write_frame(AVPacket& packet, AVRational time_base) {
  if (!segment_ || packet.stream_index >= bool(video_) + bool(audio_)) return false;
  ends_.at(packet.stream_index) = packet.dts + packet.duration;
  // The pre-buffer lined sound up with when frames are decoded. Where dts and pts differ, MP4 hides a part of it.
  if (!video_ || packet.stream_index != 0) packet.dts = packet.pts;
  packet.pts -= origin_;
  packet.dts -= origin_;
  const bool written = segment_->write(packet, time_base);
  report_size(segment_->bytes());
  return written;
}

std::optional<std::int64_t> SegmentWriter::end_current_segment(bool final, std::optional<std::int64_t> next) {
  // Time stamps tell, and not the sum of the durations, which lacks what was lost on the way.
  const std::int64_t end = next.value_or(final ? std::ranges::max(ends_) : ends_.front());
  const std::int64_t duration = std::max<std::int64_t>(end - begin_, 0);
  begin_ += duration;
  start_time_ += duration;
  if (!parameters_.is_cmaf) origin_ += duration;

  const std::string name = std::exchange(segment_name_, {}).value_or("");
  std::unique_ptr<Segment> segment = std::move(segment_);
  if (!segment) return duration;
  if (StopState(parameters_).phase() == StopState::Phase::Aborting) {
    log_info("Aborting segment {}", name);
    return duration;
  }
  if (!segment->finish(name)) return std::nullopt;
  report_size(segment->bytes());
  segment.reset();
  if (!output_.set_segment_stop_time(&output_, client_id_, date_time_of(start_time_).get(), final)) {
    log_warning("Failed to end segment {}", name);
    return std::nullopt;
  }
  return duration;
}

void SegmentWriter::end_recording() {
  if (has_recording()) output_.set_recording_stop_time(&output_, client_id_, date_time_of(start_time_).get());
}

const char* SegmentWriter::encryption_type() const {
  constexpr const char* names[] = {"none", "fixed", "rotating"};
  return parameters_.content_encryption_type < std::size(names) ? names[parameters_.content_encryption_type]
                                                                : "unknown";
}

std::optional<SegmentWriter::MediaSize> SegmentWriter::media_size() const {
  const char* client_id = client_id_;
  MediaSize size;
  if (!stats_ || !client_id || !stats_->get_active_segments_size(&output_, client_id, &size.in_memory, &size.total)) {
    return std::nullopt;
  }
  return size;
}

std::uint32_t SegmentWriter::active_segments() const {
  guint32 count = 0;
  if (stats_ && has_segment()) stats_->get_nbr_active_segments(&output_, client_id_, &count);
  return count;
}

void SegmentWriter::report_size(std::uint64_t bytes) {
  if (stats_) stats_->set_segment_size(&output_, client_id_, bytes);
}
