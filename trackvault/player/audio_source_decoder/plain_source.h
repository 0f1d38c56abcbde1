// A source as the decoding library gets to see it. The tags in front of the sound may hold anything of any size, and
// the library would unpack it all: they are read here, and only title, artist and album are passed on. Those behind it
// would count as sound.
#pragma once

#include <string>

#include "trackvault/player/audio_source_decoder/media_source.h"

namespace trackvault::player::audio_source_decoder {

class PlainSource final : public MediaSource {
 public:
  // The extension is for files whose bytes say nothing.
  static std::expected<std::unique_ptr<PlainSource>, DecoderError> open(std::unique_ptr<MediaSource> source,
                                                                        std::string_view extension);

  const char* format() const { return format_; }             // the decoding library's name of it
  std::string_view beginning() const { return beginning_; }  // of a file, where its texts stand

  std::expected<std::size_t, DecoderError> read(std::span<std::byte> buffer) override;
  std::optional<std::uint64_t> length() const override { return length_; }
  bool seek(std::uint64_t offset) override;

  // A packet of sound came. Without one, no source may be read for ever: the library keeps much of it.
  void sound_came() { bytes_without_sound_ = 0; }

 private:
  explicit PlainSource(std::unique_ptr<MediaSource> source)
      : source_(std::move(source)), is_file_(source_->length()), end_(source_->length().value_or(0)) {}

  std::expected<void, DecoderError> read_front(std::string_view extension);
  void pass_tags();
  void find_format(std::string_view extension);
  // Of a wave file only what tells about the sound is passed on, all of it in front: its tags may stand anywhere.
  void read_wave_header();
  void cut_tags_behind();
  // Up to the texts, which may stand behind pictures and seek tables of any length. Returns theirs.
  std::size_t skip_to_flac_texts();

  // The next bytes, fewer only at the source's end or by error_; they stay until they are skipped.
  std::string_view peek(std::size_t length);
  void skip(std::uint64_t length);
  void go_to(std::uint64_t place);  // in a file
  std::expected<std::size_t, DecoderError> read_source(std::span<std::byte> buffer);

  const std::unique_ptr<MediaSource> source_;
  const bool is_file_;
  std::uint64_t end_;        // of a file's sound
  std::uint64_t place_ = 0;  // in the source, behind what was peeked
  std::string peeked_;
  std::optional<DecoderError> error_;  // of a peek
  std::size_t bytes_without_sound_ = 0;

  const char* format_ = nullptr;
  std::string beginning_;
  std::string front_;                    // in place of all that the source has before rest_
  std::uint64_t rest_ = 0;               // only a file goes back there
  std::optional<std::uint64_t> length_;  // of a file, as the library sees it
  std::uint64_t read_ = 0;               // by the library
};

}  // namespace trackvault::player::audio_source_decoder
