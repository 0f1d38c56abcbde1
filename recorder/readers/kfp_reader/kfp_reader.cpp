// The reader module for the device's own audio: its record, around a Stream.
#include <atomic>

#include "base/c_function.h"
#include "glib_support/log.h"
#include "recorder/readers/kfp_reader/kfp_stream.h"
#include "recorder/readers/kfp_reader/time_line.h"
#include "recorder/readers/readerkit/readerkit.h"

namespace recorder::kfp {
namespace {

class Reader : public reader_parameters {
 public:
  using Allocator = PacketSlots::Allocator;

  explicit Reader(Allocator slots) : reader_parameters{}, slots_(std::move(slots)) {
    start_stream = [](const char* options, reader_parameters* params, GError** error) noexcept -> gboolean {
      g_return_val_if_fail(params != NULL, false);
      return static_cast<Reader*>(params)->start(options ? options : "", error);
    };
    read_loop = base::c_function<&Reader::read>;
    force_key_frame = [](void*, GError**) -> gboolean { return true; };  // every packet is one
    force_key_frame_data = this;
    free = [](reader_parameters* record) { delete static_cast<Reader*>(record); };
    allocator = slots_.allocator();
  }
  ~Reader() { readerkit_free_common_parameters(this); }

 private:
  bool start(const char* options, GError** error) {
    auto opened = Stream::open("/run/soundcored/kfpsock", options, [this] { return stopped(); });
    if (!opened) {
      g_set_error(error, g_quark_from_string("kfp-reader-error"), 0, "kfp-reader: %s", opened.error().c_str());
      return false;
    }
    stream = &stream_.emplace(std::move(*opened));
    GHashTable* table = g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free);
    for (const auto& [key, value] : stream_->settings()) {
      g_hash_table_insert(table, g_strdup(key.c_str()), g_memdup2(value.c_str(), value.size() + 1));
    }
    stream_settings = g_list_append(stream_settings, table);
    return true;
  }

  void* read() {
    while (!stopped()) {
      Result<Packet> packet = stream_->next(slots_);
      if (!packet) {
        if (!stopped()) glib_support::log_error("kfp-reader: {}", packet.error());
        break;
      }
      if (!time_line_.place(**packet)) continue;
      (*packet)->stream_index = stream_index;
      packet_cb(packet_cb_data, packet->release(), stream_index);
    }
    packet_cb(packet_cb_data, nullptr, stream_index);
    return nullptr;
  }

  bool stopped() { return std::atomic_ref(stop); }

  PacketSlots slots_;
  std::optional<Stream> stream_;  // ends first: the packet that it holds lies in a slot
  TimeLine time_line_;
};

}  // namespace
}  // namespace recorder::kfp

reader_parameters* reader_create_parameters() {
  using recorder::kfp::Reader;
  Reader::Allocator slots(bulkfs_create());
  return slots ? new Reader(std::move(slots)) : nullptr;
}
