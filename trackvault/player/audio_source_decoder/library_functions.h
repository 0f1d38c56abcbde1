// What this folder calls of the decoding library. Any thread may use it once load_decoding_library has succeeded; that
// holds for whatever comes out of a Container.
#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/avstring.h>
}

namespace trackvault::player::audio_source_decoder {

class LibraryFunctions {
 public:
  explicit LibraryFunctions(void* handle) : handle_(handle) {}
  const char* missing() const { return missing_; }  // the name of one that the library lacks, or a null pointer

 private:
  void* find(const char* name);

  void* const handle_;
  const char* missing_ = nullptr;

 public:
  // Each has the type that the library's header gives it; only a macro can make a name into its text.
#define FUNCTION(name) decltype(&::name) const name = reinterpret_cast<decltype(&::name)>(find(#name))
  FUNCTION(av_channel_layout_default);
  FUNCTION(av_dict_count);
  FUNCTION(av_dict_free);
  FUNCTION(av_dict_get);
  FUNCTION(av_find_input_format);
  FUNCTION(av_frame_alloc);
  FUNCTION(av_frame_free);
  FUNCTION(av_freep);
  FUNCTION(av_get_bytes_per_sample);
  FUNCTION(av_get_packed_sample_fmt);
  FUNCTION(av_log_set_level);
  FUNCTION(av_malloc);
  FUNCTION(av_max_alloc);
  FUNCTION(av_packet_alloc);
  FUNCTION(av_packet_free);
  FUNCTION(av_packet_unref);
  FUNCTION(av_read_frame);
  FUNCTION(av_rescale_q);
  FUNCTION(av_rescale_rnd);
  FUNCTION(av_sample_fmt_is_planar);
  FUNCTION(av_strerror);
  FUNCTION(av_strncasecmp);
  FUNCTION(avcodec_alloc_context3);
  FUNCTION(avcodec_find_decoder);
  FUNCTION(avcodec_free_context);
  FUNCTION(avcodec_open2);
  FUNCTION(avcodec_parameters_to_context);
  FUNCTION(avcodec_receive_frame);
  FUNCTION(avcodec_send_packet);
  FUNCTION(avformat_alloc_context);
  FUNCTION(avformat_close_input);
  FUNCTION(avformat_find_stream_info);
  FUNCTION(avformat_open_input);
  FUNCTION(avio_alloc_context);
  FUNCTION(avio_context_free);
#undef FUNCTION
};

const LibraryFunctions& library();

}  // namespace trackvault::player::audio_source_decoder
