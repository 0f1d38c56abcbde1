#include "recorder/takebox_av/outputs/single_upload.h"

#include "glib_support/bus.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/trigger.h"
#include "recorder/takebox_av/segments/segment_limits.h"

namespace recorder {
namespace {

using glib_support::Result;

constexpr const char* service = "com.dizo.VideoClipUpload";

std::unexpected<glib_support::Error> refusal(const char* message) {
  log_warning("{}", message);
  return std::unexpected(glib_support::Error{g_quark_from_string("InterfaceVideoClipError"), 0, message});
}

}  // namespace

Result<OwnedOutput> SingleUpload::create(takebox_av_parameters& parameters) {
  std::unique_ptr<SingleUpload> upload(new SingleUpload(parameters));
  if (auto connected = upload->connect(); !connected) return std::unexpected(connected.error());
  set_segment_limits(parameters, {5, UINT64_MAX, UINT64_MAX}, {0, UINT64_MAX, UINT64_MAX});
  return OwnedOutput(upload.release());
}

Result<const char*> SingleUpload::begin_track(bool, std::int64_t start) {
  const Trigger trigger = trigger_of(parameters_);
  const auto reply = glib_support::call_with_body(
      bus_.get(), {service, "/com/dizo/VideoClipUpload", service, "CreateRecording"},
      glib_support::pack(or_empty(parameters_.upload_options), trigger.event_name, trigger.trigger_name, start),
      nullptr);
  if (!reply) {
    log_warning("Failed to call {}: {}", ".CreateRecording", reply.error().message);
    return std::unexpected(reply.error());
  }
  if (!reply->descriptors || g_unix_fd_list_get_length(reply->descriptors.get()) != 1) {
    return refusal("Expected one fd, received none or too many from com.dizo.VideoClipUpload.");
  }
  file_ = base::FileDescriptor(g_unix_fd_list_get(reply->descriptors.get(), 0, nullptr));
  if (!file_) return refusal("Got invalid file handle from com.dizo.VideoClipUpload.");
  return "VU1";
}

}  // namespace recorder
