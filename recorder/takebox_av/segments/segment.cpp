#include "recorder/takebox_av/segments/segment.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>
#include <limits>

#include "recorder/takebox_av/common/device_services.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/encryption/encryption_data.h"
#include "recorder/takebox_av/segments/muxer_streams.h"
#include "recorder/takebox_av/segments/segment_file.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace recorder {
namespace {

std::string error_text(int error) {
  char text[AV_ERROR_MAX_STRING_SIZE];
  return av_make_error_string(text, sizeof text, error);
}

struct MuxerOptions {
  AVDictionary* entries = nullptr;
  ~MuxerOptions() { av_dict_free(&entries); }
  void set(const char* name, std::int64_t value) { av_dict_set_int(&entries, name, value, 0); }
};

bool add_producer_time(AVPacket& packet, std::int64_t start) {
  const AVProducerReferenceTime time{.wallclock = start, .flags = 0};
  std::uint8_t* data = av_packet_new_side_data(&packet, AV_PKT_DATA_PRFT, sizeof time);
  return data && std::memcpy(data, &time, sizeof time);
}

}  // namespace

Segment::Segment(takebox_av_parameters& parameters) : parameters_(parameters) {}

Segment::~Segment() {
  muxer_.reset();
  if (file_) finished_ ? file_->keep() : file_->discard();
}

void Segment::free_muxer(AVFormatContext* muxer) { avformat_free_context(muxer); }

std::unique_ptr<Segment> Segment::begin(takebox_av_parameters& parameters, const Description& description,
                                        AVPacket& first) {
  const bool is_mp4 = parameters.is_cmaf || std::string_view(parameters.container_format) == "mp4";
  const char* format = is_mp4 ? "mp4" : parameters.container_format;
  const std::string path = description.file_name + (description.is_descriptor ? "" : is_mp4 ? ".mp4" : ".mkv");

  std::unique_ptr<Segment> segment(new Segment(parameters));
  segment->url_ = "file://" + path;
  avformat_alloc_output_context2(base::out(segment->muxer_), nullptr, format, segment->url_.c_str());
  if (!segment->muxer_) {
    log_warning("Could not create output context for '{}' format '{}'", segment->url_, format);
    return nullptr;
  }
  if (!segment->open_file(description, path) || !segment->write_header(description, first)) return nullptr;
  return segment;
}

bool Segment::open_file(const Description& description, const std::string& path) {
  if (muxer_->oformat->flags & AVFMT_NOFILE) return true;

  std::optional<SegmentEncryptor> encryptor;
  if (parameters_.is_cmaf && parameters_.content_encryption_type != ENCRYPTION_TYPE_NONE) {
    if (description.encryption && description.encryption->update())
      encryptor = description.encryption->segment_encryptor();
    if (!encryptor) {
      log_warning("Failed to add encryption side data");
      log_warning("Could not set CMAF options");
      return false;
    }
  }

  base::FileDescriptor descriptor(path.starts_with("fd:")
                                      ? fcntl(std::atoi(path.c_str() + 3), F_DUPFD_CLOEXEC, 0)
                                      : open(path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
  auto file = descriptor ? SegmentFile::open(std::move(descriptor), parameters_.is_cmaf, std::move(encryptor),
                                             description.stage, StopState(parameters_))
                         : std::unexpected(AVERROR(errno));
  if (!file) {
    log_warning("Could not open output '{}'. Error: '{}'", url_, error_text(file.error()));
    report(file.error());
    return false;
  }
  file_ = std::move(*file);
  muxer_->pb = file_->io();
  return true;
}

bool Segment::write_header(const Description& description, AVPacket& first) {
  if (av_dict_set(&muxer_->metadata, "creation_time", format_iso8601(description.start).c_str(), 0) < 0) {
    log_error("Failed to set creation time in metadata");
    return false;
  }
  if (description.video && !add_video_stream(*muxer_, description.video)) return false;
  if (description.audio && !add_audio_stream(*muxer_, description.audio)) return false;

  MuxerOptions options;
  options.set("flush_packets", 1);
  if (parameters_.is_cmaf) {
    // One fragment for each segment, as far as the muxer allows, with time stamps that run on from the last.
    av_dict_set(&options.entries, "movflags", "dash+frag_discont+cmaf", 0);
    options.set("fragment_index", description.number);
    options.set("frag_duration", 2147483647);
    options.set("min_frag_duration", 2147483646);
    options.set("frag_size", 2147483647);
    options.set("write_prft", 1);
    if (!add_producer_time(first, description.start)) log_warning("Could not add producer time");
  } else if (std::string_view(parameters_.container_format) == "matroska") {
    options.set("cluster_size_limit", 1'000'000'000);
    options.set("cluster_time_limit", 30'000);
  }
  if (const int error = outcome(avformat_write_header(muxer_.get(), &options.entries))) {
    log_warning("Failed to write header in '{}', error {}, skipping", url_, error_text(error));
    return false;
  }
  bytes_ = file_ ? file_->size() : 0;
  earliest_.assign(muxer_->nb_streams, std::numeric_limits<std::int64_t>::min());
  return true;
}

bool Segment::write(AVPacket& packet, AVRational time_base) {
  const AVRational stream_base = muxer_->streams[packet.stream_index]->time_base;
  packet.duration = av_rescale_q(packet.duration, time_base, stream_base);
  packet.pts = av_rescale_q(packet.pts, time_base, stream_base);
  packet.dts = av_rescale_q(packet.dts, time_base, stream_base);
  packet.pos = -1;
  // A source may stamp a packet like the last one, or step back. The muxer would refuse it.
  std::int64_t& earliest = earliest_.at(packet.stream_index);
  packet.dts = std::max(packet.dts, earliest);
  packet.pts = std::max(packet.pts, packet.dts);
  earliest = packet.dts + 1;
  bytes_ += packet.size;
  const int error = outcome(av_interleaved_write_frame(muxer_.get(), &packet));
  if (error) log_warning("Failed to write frame in {} - {}", url_, error_text(error));
  return !error;
}

bool Segment::finish(const std::string& name) {
  if (outcome(av_write_trailer(muxer_.get()))) {
    log_warning("Failed to write trailer for segment {}", name);
    return false;
  }
  if (file_) bytes_ = file_->size();
  return finished_ = true;
}

// The file knows best: on a full disk the trailer of CMAF still says that all went well.
int Segment::outcome(int muxer_result) {
  int error = file_ ? file_->settle() : 0;
  if (!error) error = std::min(muxer_result, 0);
  report(error);
  return error;
}

void Segment::report(int error) const {
  if (error == AVERROR(EIO) && has_content(parameters_.storage_id))
    stor_mngr_send_read_write_failure(parameters_.storage_id);
}

}  // namespace recorder
