#include "recorder/takebox_av/outputs/output.h"

#include "base/c_function.h"
#include "glib_support/bus.h"
#include "recorder/takebox_av/common/time_texts.h"
#include "recorder/takebox_av/takebox_av.h"

namespace recorder {
namespace {

Output& self(output_interface* table) { return static_cast<Output&>(*table); }

}  // namespace

void set_error(GError** out, const glib_support::Error& error) {
  g_set_error_literal(out, error.domain ? error.domain : G_IO_ERROR, error.code, error.message.c_str());
}

Output::Output(takebox_av_parameters& parameters) : output_interface{}, parameters_(parameters) {
  using Table = output_interface;
  set_stop_callback = [](Table*, output_stop_callback, void*) {};
  remove_stop_callback = [](Table*) {};
  ready_for_shutdown = [](Table* table) noexcept -> gboolean { return self(table).is_ready_for_shutdown(); };
  wait_for_startup = [](Table*, takebox_av_parameters*, GError**) -> gboolean { return true; };
  create_recording = [](Table* table, takebox_av_parameters*, GHashTable* video, GHashTable*, GDateTime* start,
                        GError** error) noexcept {
    const auto client_id = self(table).begin_track(video, instant_of(start));
    if (!client_id) set_error(error, client_id.error());
    return client_id.value_or(nullptr);
  };
  set_recording_stop_time = [](Table* table, const char* client_id, GDateTime* stop) noexcept -> gboolean {
    self(table).end_track(client_id, instant_of(stop));
    return true;
  };
  set_segment_stop_time = [](Table* table, const char* client_id, GDateTime* end, gboolean) noexcept -> gboolean {
    self(table).end_segment(client_id, instant_of(end));
    return true;
  };
  start_new_segment = [](Table* table, const char* client_id, GDateTime* start) noexcept -> char* {
    if (!self(table).begin_segment(client_id, instant_of(start))) return nullptr;
    return g_strdup(format_segment_name(instant_of(start)).c_str());
  };
  get_segment_filename = [](Table* table, const char* client_id, gboolean* is_descriptor) noexcept {
    *is_descriptor = true;
    return g_strdup_printf("fd:%d", self(table).segment_descriptor(client_id));
  };
  segment_sent = parameters.segment_sent;
  segment_sent_data = parameters.segment_sent_data;
  start_callback = [](void*) {};
  stop_callback = base::c_function<&Output::interrupt>;
  start_context = stop_context = this;
  free = [](Table* table) noexcept {
    // In the main context, where no reply can be under way meanwhile.
    gmain_loop_wait_for_func(
        [](void* output) -> gboolean {
          delete static_cast<Output*>(output);
          return G_SOURCE_REMOVE;
        },
        &self(table));
  };
}

glib_support::Result<> Output::connect() {
  auto bus = glib_support::system_bus();
  if (!bus) {
    g_critical("%s: Could not open connection to system bus %s.", rodod_av_prefix(), bus.error().message.c_str());
    return std::unexpected(bus.error());
  }
  bus_ = std::move(*bus);
  return {};
}

}  // namespace recorder
