// A reader module whose camera is a file, which it plays once from the moment it starts. Its stream options:
//
//   videofile=PATH  the video of an MP4 file, its first stream
//   device=PATH     as the reader of a network device (librtsp-reader.so.0): its video and its audio
//   speed=N         N times as fast as the clock
//
// It can't make a key frame, and only logs that it was asked for one.
#include <atomic>
#include <chrono>
#include <map>
#include <span>
#include <thread>

#include "base/c_function.h"
#include "glib_support/handles.h"
#include "glib_support/log.h"
#include "recorder/readers/readerkit/packet.h"
#include "recorder/readers/readerkit/readerkit.h"

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

void close_input(AVFormatContext* input) { avformat_close_input(&input); }

GHashTable* settings_of(const AVStream& stream) {
  const AVCodecParameters& codec = *stream.codecpar;
  const std::map<AVCodecID, const char*> mime_types{{AV_CODEC_ID_H264, "video/x-h264"},
                                                    {AV_CODEC_ID_HEVC, "video/x-h265"},
                                                    {AV_CODEC_ID_AV1, "video/x-av1"},
                                                    {AV_CODEC_ID_AAC, "audio/mpeg"}};
  GHashTable* table = g_hash_table_new_full(g_str_hash, g_str_equal, nullptr, g_free);
  const auto add = [&](const char* key, const auto& value) {
    g_hash_table_insert(table, const_cast<char*>(key), g_strdup(fmt::format("{}", value).c_str()));
  };
  add("mediatype", av_get_media_type_string(codec.codec_type));
  add("codec", avcodec_get_name(codec.codec_id));
  add("mimetype", mime_types.contains(codec.codec_id) ? mime_types.at(codec.codec_id) : "");
  add("width", codec.width);
  add("height", codec.height);
  add("frameratenum", stream.avg_frame_rate.num);
  add("framerateden", stream.avg_frame_rate.den);
  add("samplerate", codec.sample_rate);
  add("nbrofchannels", codec.ch_layout.nb_channels);
  add("extradatasize", codec.extradata_size);
  g_hash_table_insert(table, const_cast<char*>("extradata"), g_memdup2(codec.extradata, codec.extradata_size));
  return table;
}

class Reader : public reader_parameters {
 public:
  Reader() : reader_parameters{} {
    start_stream = [](const char* options, reader_parameters* self, GError** error) noexcept -> gboolean {
      return static_cast<Reader*>(self)->start(options, error);
    };
    read_loop = base::c_function<&Reader::read>;
    force_key_frame = [](void*, GError**) -> gboolean {
      glib_support::log_info("video reader: a key frame is wanted");
      return true;
    };
    free = [](reader_parameters* self) { delete static_cast<Reader*>(self); };
  }
  ~Reader() { readerkit_free_common_parameters(this); }

 private:
  bool start(const char* text, GError** error) {
    const glib_support::HashTable options(g_uri_parse_params(text, -1, "&", G_URI_PARAMS_NONE, error));
    if (!options) return false;
    const auto option = [&](const char* name) {
      return static_cast<const char*>(g_hash_table_lookup(options.get(), name));
    };
    const char* path = option("device") ? option("device") : option("videofile");
    if (!path || avformat_open_input(base::out(input_), path, nullptr, nullptr) < 0) {
      g_set_error(error, G_FILE_ERROR, G_FILE_ERROR_NOENT, "No video in the file '%s'", path ? path : "");
      return false;
    }
    if (option("speed")) speed_ = g_ascii_strtod(option("speed"), nullptr);
    for (const AVStream* stream : std::span(input_->streams, option("device") ? input_->nb_streams : 1)) {
      stream_settings = g_list_append(stream_settings, settings_of(*stream));
    }
    return true;
  }

  void* read() {
    const auto begin = std::chrono::steady_clock::now();
    const std::int64_t monotonic = g_get_monotonic_time(), real = g_get_real_time();
    while (!std::atomic_ref(stop)) {
      recorder::Packet packet(av_packet_alloc());
      if (av_read_frame(input_.get(), packet.get()) < 0) break;
      if (packet->stream_index >= static_cast<int>(g_list_length(stream_settings))) continue;
      av_packet_rescale_ts(packet.get(), input_->streams[packet->stream_index]->time_base, {1, G_USEC_PER_SEC});
      av_packet_free_side_data(packet.get());
      if (speed_ > 0) std::this_thread::sleep_until(begin + std::chrono::microseconds(packet->dts) / speed_);
      packet->flags &= AV_PKT_FLAG_KEY;
      packet->pos = real + packet->pts;
      packet->pts += monotonic;
      packet->dts += monotonic;
      const int index = packet->stream_index += stream_index;
      packet_cb(packet_cb_data, packet.release(), index);
    }
    packet_cb(packet_cb_data, nullptr, stream_index);
    return nullptr;
  }

  base::Owned<AVFormatContext, close_input> input_;
  double speed_ = 1;
};

}  // namespace

reader_parameters* reader_create_parameters() { return new Reader; }
