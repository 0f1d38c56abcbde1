#include "recorder/takebox_av/recording/manager_link.h"

#include "recorder/takebox_av/buffer/stop_state.h"
#include "recorder/takebox_av/common/log.h"

using namespace recorder;
using glib_support::ErrorOut;
using glib_support::Result;
using glib_support::Variant;

namespace {

enum MessageType {
  TAKEBOX_AV_START = 0,
  TAKEBOX_AV_STOP_WITH_POST_DURATION = 1,
  TAKEBOX_AV_STOP_WITHOUT_POST_DURATION = 2,
  TAKEBOX_AV_ABORT = 3,
  TAKEBOX_AV_STATS = 4,
  TAKEBOX_AV_MEMORY_LIMITS = 5,
  TAKEBOX_AV_MEMORY_STATUS = 6,
  TAKEBOX_AV_SETUP_RESULT = 9,
};

constexpr int timeout_s = 10;

bool holds(const Variant& payload, const char* type) {
  return payload && g_variant_is_of_type(payload.get(), G_VARIANT_TYPE(type));
}

std::optional<Trigger> trigger_in(const Variant& payload) {
  if (!payload) return std::nullopt;
  if (!holds(payload, "(ssx)")) {
    for (const char* field : {"event_name", "trigger_name", "trigger_time"}) {
      log_warning("Missing {} in start recording message.", field);
    }
    return std::nullopt;
  }
  const char *event_name, *trigger_name;
  gint64 time_us;
  g_variant_get(payload.get(), "(&s&sx)", &event_name, &trigger_name, &time_us);
  if (time_us == -1) log_warning("Missing trigger_time in start recording message.");
  return Trigger{event_name, trigger_name, time_us};
}

}  // namespace

Result<std::unique_ptr<ManagerLink>> ManagerLink::open(const char* out_fifo, const char* in_fifo,
                                                       takebox_av_parameters& parameters, Commands& commands) {
  std::unique_ptr<ManagerLink> link(new ManagerLink(parameters, commands));
  const auto deliver = [](pipelink*, GVariant* payload, int type, void* self, const GError* error) noexcept {
    static_cast<ManagerLink*>(self)->receive(type, Variant(payload), error);
  };
  ErrorOut error;
  link->handle_.reset(pipelink_open(out_fifo, in_fifo, deliver, link.get(), 0, timeout_s, error));
  if (!link->handle_) return error.take();
  return link;
}

void ManagerLink::close(pipelink* handle) {
  if (!pipelink_close(handle)) log_warning("Failed to close pipelink");
}

Result<> ManagerLink::send(SetupResult result) {
  return write(TAKEBOX_AV_SETUP_RESULT, g_variant_new("(u)", static_cast<guint32>(result)));
}

Result<> ManagerLink::send(const MemoryStatus& status) {
  const BufferFigures& buffer = status.buffer;
  return write(TAKEBOX_AV_MEMORY_STATUS,
               g_variant_new("(xxxxxb)", status.maximum, buffer.size, status.media_size, buffer.target_duration_us,
                             buffer.duration_us, buffer.pre_buffering));
}

Result<> ManagerLink::send(const Statistics& statistics) {
  const auto& [buffer, media_size, active_segments, segments] = statistics;
  return write(TAKEBOX_AV_STATS,
               g_variant_new("(xxxbiuuxxxx)", buffer.size, media_size, buffer.duration_us, buffer.pre_buffering,
                             active_segments, segments.ended_other, segments.ended_by_duration, segments.min_us,
                             segments.last_us, segments.average_us, segments.max_us));
}

Result<> ManagerLink::write(int type, GVariant* floating) {
  std::lock_guard guard(lock_);
  ErrorOut error;
  if (!pipelink_write_gvariant(handle_.get(), floating, type, error)) return error.take();
  return {};
}

void ManagerLink::receive(int type, Variant payload, const GError* error) {
  StopState stop(parameters_);
  if (error) {
    log_warning("Received pipelink callback with error {}, halt recording!", error->message);
    return stop.link_failed();
  }
  switch (type) {
    case TAKEBOX_AV_START:
      return commands_.start(trigger_in(payload));
    case TAKEBOX_AV_STOP_WITH_POST_DURATION:
      return stop.stop_with_post_duration();
    case TAKEBOX_AV_STOP_WITHOUT_POST_DURATION:
      return stop.stop_without_post_duration();
    case TAKEBOX_AV_ABORT:
      return stop.abort();
    case TAKEBOX_AV_MEMORY_LIMITS: {
      if (!holds(payload, "(xx)")) return;
      gint64 maximum, warning_limit;
      g_variant_get(payload.get(), "(xx)", &maximum, &warning_limit);
      if (maximum < 0) return log_warning("Received invalid size: {}", maximum);
      return commands_.set_memory_limits(maximum, warning_limit);
    }
    default:
      return log_warning("Received invalid message type {}", type);
  }
}
