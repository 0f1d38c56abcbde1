// One opened source: its container, the selected track and that track's codec. Everything here blocks
// as its media source does and belongs to one thread at a time.
//
// The containers are Matroska/WebM, Ogg, RIFF WAVE, native FLAC and MPEG audio; the codecs ADPCM, FLAC,
// MP3, PCM, Vorbis and Opus. Nothing else is ever handed to the decoding library.
#pragma once

#include <chrono>
#include <deque>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "trackvault/player/audio_source_decoder/decoder_error.h"
#include "trackvault/player/audio_source_decoder/media_source.h"
#include "trackvault/player/audio_source_decoder/tags.h"

namespace trackvault::player::audio_source_decoder {

class Container;  // the decoding library's side
class Codec;
class Packet;

// A header may claim any rate; below this one a second of sound would fill gigabytes.
inline constexpr int lowest_sample_rate = 1000;

// Decoded audio, a packet's at most, valid until the next call to the decoder.
struct AudioBlock {
  std::span<const float> left, right;  // the same samples for a mono source; channels beyond the second are dropped
  int sample_rate;
};

class AudioSourceDecoder {
 public:
  using MetadataCallback = std::function<void(const Tags&)>;

  // The extension is a hint for files without a clear signature; empty for streams. The callback gets
  // the tags found while opening, if there are any, and later every new set.
  static std::expected<AudioSourceDecoder, DecoderError> open(std::unique_ptr<MediaSource> source,
                                                              std::string_view extension, MetadataCallback callback);
  AudioSourceDecoder(AudioSourceDecoder&&) noexcept;
  AudioSourceDecoder& operator=(AudioSourceDecoder&&) noexcept;
  ~AudioSourceDecoder();

  // The next packet of the selected track, not yet decoded; an empty pointer at the end.
  std::expected<std::unique_ptr<Packet>, DecoderError> next_packet();
  std::expected<std::chrono::microseconds, DecoderError> packet_duration(const Packet& packet) const;

  // What was read and is still to be decoded. take_packet() reads on when there is none left.
  std::deque<std::unique_ptr<Packet>>& queued_packets() { return queued_; }
  std::expected<std::unique_ptr<Packet>, DecoderError> take_packet();

  // The next block of audio; empty at the end.
  std::expected<std::optional<AudioBlock>, DecoderError> decode();

 private:
  AudioSourceDecoder();
  void report_new_tags();
  std::expected<std::optional<AudioBlock>, DecoderError> next_block();

  std::unique_ptr<Container> container_;
  std::unique_ptr<Codec> codec_;
  std::deque<std::unique_ptr<Packet>> queued_;
  MetadataCallback callback_;
  bool has_sounded_ = false;
  bool ended_ = false;
};

std::expected<AudioSourceDecoder, DecoderError> open_decoder_blocking(const std::string& path,
                                                                      AudioSourceDecoder::MetadataCallback callback);

// Queues packets until they last as long as the target or hold a million bytes, whichever comes first.
std::expected<AudioSourceDecoder, DecoderError> open_and_prefetch_blocking(
    std::unique_ptr<MediaSource> source, std::chrono::microseconds target,
    AudioSourceDecoder::MetadataCallback callback);

}  // namespace trackvault::player::audio_source_decoder
