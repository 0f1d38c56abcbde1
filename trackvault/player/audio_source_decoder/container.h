// The container side of a decoder: finds the format, selects the track, reads its packets. The one
// place that gives outside bytes to the decoding library's formats.
#pragma once

#include <expected>
#include <memory>
#include <optional>
#include <string_view>

#include "trackvault/player/audio_source_decoder/packet.h"
#include "trackvault/player/audio_source_decoder/plain_source.h"
#include "trackvault/player/audio_source_decoder/tags.h"

struct AVCodecParameters;
struct AVFormatContext;
struct AVIOContext;
struct AVStream;

namespace trackvault::player::audio_source_decoder {

// The decoding library's error code as a DecoderError.
DecoderError from_decoding_error(int code);

class Container {
 public:
  static std::expected<std::unique_ptr<Container>, DecoderError> open(std::unique_ptr<MediaSource> source,
                                                                      std::string_view extension);
  Container(const Container&) = delete;
  ~Container();

  // An empty pointer at the end.
  std::expected<std::unique_ptr<Packet>, DecoderError> next_packet();

  const AVCodecParameters& track() const;  // may change between packets when a live stream begins a new one
  TimeBase time_base() const;
  bool is_file() const { return source_->length().has_value(); }
  // The formats pass on what they had read when a file failed. That is cut short, and looks like damage.
  DecoderError cause_of(DecoderError fault) const { return is_file() ? source_error_.value_or(fault) : fault; }

  // The tags when they are new since the last call.
  std::optional<Tags> new_tags();

  std::optional<std::chrono::seconds> duration();  // may read ahead: for a container that is not played

 private:
  explicit Container(std::unique_ptr<PlainSource> source) : source_(std::move(source)) {}

  std::expected<void, DecoderError> open_format();
  std::expected<void, DecoderError> select_track();
  std::expected<void, DecoderError> describe_mpeg(AVCodecParameters& track);
  bool is_mpeg_junk(const Packet& packet) const;
  bool is_empty_packet(int result, std::int64_t bytes_taken) const;
  std::int64_t bytes_taken() const;  // by the format, without what was read ahead for it
  bool take_flac_header(const Packet& packet);
  DecoderError failure(int code);

  static int read_callback(void* self, std::uint8_t* buffer, int size);
  static std::int64_t seek_callback(void* self, std::int64_t offset, int whence);

  std::unique_ptr<PlainSource> source_;
  std::uint64_t position_ = 0;                // in a source that can seek
  std::optional<DecoderError> source_error_;  // what the library's own error code can't carry
  AVIOContext* io_ = nullptr;
  AVFormatContext* format_ = nullptr;
  AVStream* stream_ = nullptr;
  std::unique_ptr<Packet> first_packet_;  // read while the track was selected
  bool tags_are_new_ = true;
  std::optional<Tags> next_song_;
};

}  // namespace trackvault::player::audio_source_decoder
