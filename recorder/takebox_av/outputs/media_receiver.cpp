#include "recorder/takebox_av/outputs/media_receiver.h"

#include <algorithm>
#include <sys/mman.h>
#include <sys/stat.h>
#include <utility>

#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/common/key_frames.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/common/trigger.h"
#include "recorder/takebox_av/outputs/track_description.h"
#include "recorder/takebox_av/segments/segment_limits.h"

namespace recorder {
namespace {

using glib_support::begin_call;
using glib_support::Body;
using glib_support::Method;
using glib_support::ObjectPath;
using glib_support::Result;
using Phase = StopState::Phase;

std::unexpected<glib_support::Error> refusal(const char* message) {
  return std::unexpected(glib_support::Error{g_quark_from_string("InterfaceMediaError"), 0, message});
}

MediaReceiver& self(output_interface* table) { return static_cast<MediaReceiver&>(*table); }

}  // namespace

Result<OwnedOutput> MediaReceiver::create(takebox_av_parameters& parameters) {
  StreamOptions options = split_options(or_empty(parameters.stream_options_raw));
  if (!options.contains("mediadbus") || !options.contains("mediadbus-object") ||
      !options.contains("mediadbus-interface")) {
    return refusal("Missing mediadbus argument(s).");
  }
  Address address{options["mediadbus"], without_characters(options["mediadbus-object"], "_-,"),
                  options["mediadbus-interface"]};
  if (!g_dbus_is_name(address.service.c_str()) || !g_variant_is_object_path(address.path.c_str()) ||
      !g_dbus_is_interface_name(address.interface.c_str())) {
    log_warning("Could not connect to media DBus receiver {}.", "(invalid name, object or interface)");
    return refusal("Invalid mediadbus argument(s).");
  }
  std::unique_ptr<MediaReceiver> receiver(new MediaReceiver(parameters, std::move(address)));
  if (auto connected = receiver->connect(); !connected) return std::unexpected(connected.error());
  parameters.separate_tracks = std::string_view(parameters.container_format) == "cmaf";
  set_segment_limits(parameters, {5, 15, 30}, {0, 15 << 20, 25 << 20});
  return OwnedOutput(receiver.release());
}

MediaReceiver::MediaReceiver(takebox_av_parameters& parameters, Address address)
    : Output(parameters),
      address_(std::move(address)),
      recording_interface_(address_.interface + ".Recording"),
      span_interface_(address_.interface + ".Span"),
      tracks_(std::max(parameters.stream_count, 1u)) {
  stats_.set_segment_size = [](output_interface* table, const char* client_id, guint64 bytes) noexcept {
    std::lock_guard guard(self(table).lock_);
    self(table).track_of(client_id).segment_bytes = bytes;
  };
  stats_.get_active_segments_size = [](output_interface* table, const char* client_id, guint64* in_memory,
                                       guint64* total) noexcept -> gboolean {
    std::lock_guard guard(self(table).lock_);
    const Track& track = self(table).track_of(client_id);
    *total = track.finished_bytes + track.segment_bytes;
    *in_memory = has_content(self(table).parameters_.destination_id) ? *total : 0;
    return true;
  };
  stats_.get_nbr_active_segments = [](output_interface* table, const char* client_id,
                                      guint32* count) noexcept -> gboolean {
    std::lock_guard guard(self(table).lock_);
    *count = self(table).track_of(client_id).active_segments;
    return true;
  };
  stats_.free = [](media_stats_ops*) {};  // it is a part of this object
  parameters.stats_mgr = &stats_;
}

MediaReceiver::~MediaReceiver() { parameters_.stats_mgr = nullptr; }

MediaReceiver::Track& MediaReceiver::track_of(std::string_view client_id) {
  if (client_id == "A1") return tracks_[tracks_.size() > 1];
  if (client_id != "V1") log_error("Internal error unknown client id used, {}", client_id);
  return tracks_.front();
}

Result<const char*> MediaReceiver::begin_track(bool has_video, std::int64_t start) {
  const char* client_id = parameters_.separate_tracks && !has_video ? "A1" : "V1";
  std::lock_guard guard(lock_);
  const bool is_first = std::ranges::none_of(tracks_, [](const Track& track) { return track.start.has_value(); });
  track_of(client_id).start = start;
  if (is_first) {
    source_ =
        parameters_.serial_number ? parameters_.serial_number : split_options(parameters_.stream_options_raw)["device"];
    const std::int64_t given = trigger_of(parameters_).time_us;
    trigger_time_ = given == -1 ? g_get_real_time() : given;
    advance();
  }
  return client_id;
}

bool MediaReceiver::begin_segment(const char* client_id, std::int64_t start) {
  std::optional<File> file = has_content(parameters_.destination_id) ? create_memory_file(start) : fetch_temp_file();
  if (!file) return false;
  std::lock_guard guard(lock_);
  Track& track = track_of(client_id);
  track.file = std::move(*file);
  track.segment_start = start;
  ++track.active_segments;
  return true;
}

std::optional<MediaReceiver::File> MediaReceiver::create_memory_file(std::int64_t start) {
  base::FileDescriptor descriptor(memfd_create(format_segment_name(start).c_str(), MFD_CLOEXEC));
  if (descriptor) return File{std::move(descriptor)};
  log_error("Failed to create memory file {}", g_strerror(errno));
  std::lock_guard guard(lock_);
  fail();
  return std::nullopt;
}

// A stop without post duration ends the wait. That is no failure: what was recorded is still handed over.
std::optional<MediaReceiver::File> MediaReceiver::fetch_temp_file() {
  Method method{address_.service.c_str(), address_.path.c_str(), address_.interface.c_str(), "GetTempFileFd"};
  Result<Body> reply;
  do {  // again if the stop has been cancelled meanwhile
    {
      std::lock_guard guard(lock_);
      if (StopState(parameters_).phase() >= Phase::Now) return std::nullopt;
      temp_file_call_.reset(method.cancellable = g_cancellable_new());
    }
    reply =
        glib_support::call_with_body(bus_.get(), method, glib_support::pack(or_empty(parameters_.storage_id)), "(hi)");
  } while (!reply && reply.error().is(G_IO_ERROR, G_IO_ERROR_CANCELLED) &&
           g_cancellable_is_cancelled(method.cancellable));

  if (!reply) {
    log_warning("Failed to call GetTempFileFd {}", reply.error().message);
  } else if (!reply->descriptors || g_unix_fd_list_get_length(reply->descriptors.get()) != 1) {
    log_warning("Not one file handle in GetTempFileFd response");
  } else {
    glib_support::ErrorOut error;
    File file{base::FileDescriptor(g_unix_fd_list_get(reply->descriptors.get(), 0, error))};
    g_variant_get(reply->values.get(), "(hi)", nullptr, &file.temp_file_id);
    if (file.descriptor && file.temp_file_id != -1) return file;
    log_warning("Could not get temp file from GetTempFileFd response {}", error.message());
  }
  std::lock_guard guard(lock_);
  fail();
  return std::nullopt;
}

void MediaReceiver::interrupt() {
  std::lock_guard guard(lock_);
  g_cancellable_cancel(temp_file_call_.get());
}

int MediaReceiver::segment_descriptor(const char* client_id) {
  std::lock_guard guard(lock_);
  return track_of(client_id).file.descriptor.get();
}

void MediaReceiver::end_segment(const char* client_id, std::int64_t end) {
  std::lock_guard guard(lock_);
  Track& track = track_of(client_id);
  File file = std::exchange(track.file, {});
  track.segment_bytes = 0;
  if (!file.descriptor) return;
  const std::string start = format_utc_time_ms(track.segment_start);
  struct stat status;
  if (fstat(file.descriptor.get(), &status) != 0) {
    log_warning("Could not stat segment {} {}", start, g_strerror(errno));
    return fail();
  }
  const std::uint64_t size = status.st_size;
  track.finished_bytes += size;
  queue_.push_back({&track, client_id, start, format_utc_time_ms(end), track.next_number++, std::move(file), size});
  advance();
}

void MediaReceiver::end_track(const char* client_id, std::int64_t stop) {
  std::lock_guard guard(lock_);
  track_of(client_id).stop = stop;
  advance();
}

bool MediaReceiver::is_ready_for_shutdown() {
  std::lock_guard guard(lock_);
  if (failed_ || StopState(parameters_).phase() == Phase::Aborting) {
    if (!queue_.empty()) log_warning("Recording aborted, dropping queued segments ({})", queue_.size());
    queue_.clear();
    call_ = {};
    calling_ = false;
    step_ = Step::Done;
  }
  return !calling_;
}

void MediaReceiver::fail() {
  failed_ = true;
  StopState(parameters_).recording_failed();
  g_cancellable_cancel(temp_file_call_.get());
}

void MediaReceiver::advance() {
  if (calling_) return;
  const auto is_open = [](const Track& track) { return track.start && !track.stop; };  // one that never began isn't
  switch (step_) {
    case Step::CreateRecording:
      send_create_recording();
      break;
    case Step::StartSpan:
      send_start_span();
      break;
    case Step::AddSegments:
      if (!queue_.empty()) {
        send_segment(std::move(queue_.front()));
        queue_.pop_front();
      } else if (std::ranges::none_of(tracks_, is_open)) {
        send_stop_span();
      } else {
        return;
      }
      break;
    case Step::StopRecording:
      send_stop_recording();
      break;
    case Step::Done:
      return;
  }
  calling_ = true;
}

template <class Reply>
void MediaReceiver::step_answered(const Reply& reply, const char* what, Step next, std::string* path) {
  std::lock_guard guard(lock_);
  if (step_ == Step::Done) return;
  calling_ = false;
  if (!reply) {
    log_warning("Could not {} media DBus receiver {}.", what, reply.error().message);
    step_ = Step::Done;
    return fail();
  }
  if constexpr (std::same_as<Reply, Result<ObjectPath>>) *path = reply->text;
  if (next == Step::AddSegments && !queue_.empty()) {
    log_info("Span proxy received late, sending queued segments now ({})", queue_.size());
  }
  step_ = next;
  advance();
}

void MediaReceiver::send_create_recording() {
  const auto send = [this](const char* name, const auto&... arguments) {
    const auto answered = [this](const Result<ObjectPath>& reply) {
      step_answered(reply, "create recording in", Step::StartSpan, &recording_path_);
    };
    const Method method{address_.service.c_str(), address_.path.c_str(), address_.interface.c_str(), name};
    call_ = begin_call<ObjectPath>(bus_.get(), method, answered, arguments...,
                                   static_cast<std::int32_t>(parameters_.span_duration_s),
                                   static_cast<std::int32_t>(parameters_.max_retention_time_s / 3600));
  };
  const char* id = parameters_.group_id ? parameters_.group_id : parameters_.recording_id;
  if (has_content(parameters_.destination_id)) {
    send("CreateRecordingWithDestination", parameters_.destination_id, id, or_empty(parameters_.path_prefix),
         or_empty(parameters_.path_postfix));
  } else {
    send("CreateRecordingWithStorage", or_empty(parameters_.storage_id), id);
  }
}

void MediaReceiver::send_start_span() {
  std::int64_t start = INT64_MAX;
  for (const Track& track : tracks_) start = std::min(start, track.start.value_or(start));
  const auto answered = [this](const Result<ObjectPath>& reply) {
    step_answered(reply, "start new span in", Step::AddSegments, &span_path_);
  };
  const Method method{address_.service.c_str(), recording_path_.c_str(), recording_interface_.c_str(),
                      "StartNewSpanWithTracks"};
  call_ = begin_call<ObjectPath>(bus_.get(), method, answered, parameters_.recording_id, format_utc_time_ms(start),
                                 source_, recording_attributes(parameters_, trigger_time_, start, source_),
                                 describe_tracks(parameters_));
}

void MediaReceiver::send_segment(FinishedSegment segment) {
  const auto send = [&](const char* name, const auto&... arguments) {
    const auto answered = [this, track = segment.track, size = segment.size](const Result<bool>& reply) {
      segment_answered(*track, size, reply);
    };
    const Method method{address_.service.c_str(), span_path_.c_str(), span_interface_.c_str(), name};
    call_ = begin_call<bool>(bus_.get(), method, answered, segment.start, segment.end, segment.client_id,
                             segment.number, arguments...);
  };
  if (segment.file.temp_file_id == -1) {
    send("AddSegmentFd", segment.file.descriptor, segment.start);
  } else {
    send("AddSegment", segment.start, segment.file.temp_file_id);
  }
}

void MediaReceiver::segment_answered(Track& track, std::uint64_t size, const Result<bool>& key_frame_wanted) {
  if (!key_frame_wanted)
    log_warning("Could not send segment to media DBus receiver {}.", key_frame_wanted.error().message);
  if (key_frame_wanted.value_or(false)) force_key_frame(parameters_);
  {
    std::lock_guard guard(lock_);
    track.finished_bytes -= size;
    --track.active_segments;
  }
  if (segment_sent) segment_sent(segment_sent_data);  // it asks for the sizes

  std::lock_guard guard(lock_);
  calling_ = false;
  advance();
  if (!key_frame_wanted) fail();
}

void MediaReceiver::send_stop_span() {
  std::int64_t stop = INT64_MIN;
  for (const Track& track : tracks_) stop = std::max(stop, track.stop.value_or(stop));
  const Method method{address_.service.c_str(), span_path_.c_str(), span_interface_.c_str(), "StopSpan"};
  call_ = glib_support::begin_call_with_body(
      bus_.get(), method, glib_support::pack(format_utc_time_ms(stop)), nullptr,
      [this](const Result<Body>& reply) { step_answered(reply, "send stop span to", Step::StopRecording); });
}

void MediaReceiver::send_stop_recording() {
  const Method method{address_.service.c_str(), recording_path_.c_str(), recording_interface_.c_str(), "StopRecording"};
  call_ = glib_support::begin_call_with_body(bus_.get(), method, {}, nullptr, [this](const Result<Body>& reply) {
    step_answered(reply, "send stop recording to", Step::Done);
  });
}

}  // namespace recorder
