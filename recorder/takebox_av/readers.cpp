#include "recorder/takebox_av/readers.h"

#include <atomic>
#include <gmodule.h>
#include <utility>

#include "glib_support/error.h"
#include "recorder/takebox_av/buffer/packet_buffer.h"
#include "recorder/takebox_av/common/log.h"
#include "recorder/takebox_av/common/option_texts.h"
#include "recorder/takebox_av/common/parameter_files.h"
#include "recorder/takebox_av/common/stream_settings.h"
#include "recorder/takebox_av/takebox_av.h"

namespace recorder {

struct Readers::Module {
  const char *file, *name, *thread_name;
  bool pre_buffers;
};

namespace {

constexpr Readers::Module video{"libkvf-reader.so.0", "KVF", "KVF", false};
constexpr Readers::Module audio{"libkfp-reader.so.0", "KFP", "audio", true};
constexpr Readers::Module network_device{"librtsp-reader.so.0", "RTSP", "Rtsp", true};

using Entry = decltype(&reader_create_parameters);

// No entry: there is no such module. Modules are never closed.
std::expected<Entry, ExitStatus> load(const Readers::Module& module) {
  GModule* loaded = g_module_open(module.file, G_MODULE_BIND_LAZY);
  if (!loaded) return nullptr;
  constexpr const char* symbol = "reader_create_parameters";
  void* entry = nullptr;
  if (g_module_symbol(loaded, symbol, &entry) && entry) return reinterpret_cast<Entry>(entry);
  log_error("No {} in {}", symbol, module.file);
  return std::unexpected(ExitStatus::NoStreams);
}

bool take_settings(const GList* tables, takebox_av_parameters& parameters) {
  bool valid = true;
  for (; tables; tables = tables->next) {
    const StreamSettings settings(static_cast<GHashTable*>(tables->data));
    if (settings.is("mediatype", "audio")) {
      parameters.audio_settings = settings.table();
    } else if (settings.is("mediatype", "video")) {
      parameters.video_settings = settings.table();
    } else {
      const char* type = settings.text("mediatype", nullptr);
      type ? log_error("Settings contain unknown media type {}", type)
           : log_error("Settings does not contain media type");
      valid = false;
    }
  }
  return valid;
}

}  // namespace

Outcome Readers::select(std::string_view stream_options) {
  if (has_option(stream_options, "device=") && load(network_device).value_or(nullptr)) {
    selected_ = {&network_device};
    return {};
  }
  if (!has_option(stream_options, "video=0")) selected_.push_back(&video);
  if (is_audio_used(stream_options)) selected_.push_back(&audio);
  if (!selected_.empty()) return {};
  log_warning("No streams enabled, nothing to do.");
  return std::unexpected(ExitStatus::NoStreams);
}

bool Readers::has_network_device() const { return !selected_.empty() && selected_.front() == &network_device; }

Outcome Readers::start_streams(takebox_av_parameters& parameters) {
  log_prefix_ = fmt::format("{}: ", rodod_av_prefix());
  std::uint32_t count = 0;
  for (const Module* module : selected_) {
    const auto entry = load(*module);
    if (!entry) return std::unexpected(entry.error());
    if (!*entry) {
      log_warning("No {} module", module->name);
      continue;
    }
    reader_parameters* record = (*entry)();
    if (!start_stream(*module, record, count, parameters)) return std::unexpected(ExitStatus::StreamFailed);
    count += module == &network_device ? g_list_length(record->stream_settings) : 1;
  }
  if (count == 0) {
    log_warning("No streams available.");
    return std::unexpected(ExitStatus::NoStreams);
  }
  if (count != parameters.stream_count) parameters.packet_buffer->set_max_streams(count);
  parameters.stream_count = count;
  return {};
}

bool Readers::start_stream(const Module& module, reader_parameters* record, std::uint32_t index,
                           takebox_av_parameters& parameters) {
  if (!record) {
    log_warning("Failed to create {} stream", module.name);
    return false;
  }
  readers_.emplace_back(&module).record.reset(record);
  record->packet_cb = [](void* buffer, AVPacket* packet, int stream) {
    rpb_push_packet(static_cast<PacketBuffer*>(buffer), packet, stream);
  };
  record->packet_cb_data = parameters.packet_buffer;
  record->stream_index = index;
  record->pre_duration_ms = parameters.pre_duration_ms;
  record->pre_buffering = module.pre_buffers && parameters.pre_buffering;
  record->log_prefix = log_prefix_.c_str();

  glib_support::ErrorOut error;
  if (!record->start_stream(parameters.stream_options, record, error)) {
    log_warning("Failed to start {} stream, error: {}", module.name, error.message());
    return false;
  }
  if (!take_settings(record->stream_settings, parameters)) return false;
  if (!parameters.force_key_frame) {  // video comes first, and only there is a key frame something to ask for
    parameters.force_key_frame = record->force_key_frame;
    parameters.force_key_frame_data = record->force_key_frame_data;
  }
  return true;
}

Outcome Readers::start_threads() {
  for (auto& [module, record, thread] : readers_) {
    if (!record->read_loop) continue;
    glib_support::ErrorOut error;
    thread.reset(g_thread_try_new(nullptr, record->read_loop, record.get(), error));
    if (thread) continue;
    log_warning("Failed to create {} thread, error: {}", module->thread_name, error.message());
    return std::unexpected(ExitStatus::NoReadThread);
  }
  return {};
}

void Readers::pre_buffering_ended() {
  for (const auto& [module, record, thread] : readers_) {
    if (!record->read_loop && record->start_notify) record->start_notify(record.get());
  }
}

void Readers::stop() {
  if (std::exchange(stopped_, true)) return;
  for (const auto& [module, record, thread] : readers_) {
    std::atomic_ref(record->stop) = 1;
    if (!record->read_loop && record->stop_notify) record->stop_notify(record.get());
  }
  for (Reader& reader : readers_) reader.thread.reset();
}

}  // namespace recorder
