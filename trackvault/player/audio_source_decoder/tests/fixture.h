// Sources made of texts, and what comes out of them.
#pragma once

#include <cstring>
#include <fstream>
#include <iterator>

#include "trackvault/player/audio_source_decoder/output_frames.h"

namespace trackvault::player::audio_source_decoder {

inline const std::string data_folder = TEST_DATA;

inline std::string content(const std::string& name) {
  std::ifstream file(data_folder + name, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// A stream that comes in pieces and fails in the end, or a file.
class TextSource final : public MediaSource {
 public:
  TextSource(std::string text, std::optional<DecoderError> end) : text_(std::move(text)), end_(std::move(end)) {}
  std::expected<std::size_t, DecoderError> read(std::span<std::byte> buffer) override {
    const std::size_t count = std::min({buffer.size(), text_.size() - read_, end_ ? 700 : buffer.size()});
    if (count == 0 && end_) return std::unexpected(*end_);
    std::memcpy(buffer.data(), text_.data() + read_, count);
    read_ += count;
    return count;
  }
  std::optional<std::uint64_t> length() const override {
    return end_ ? std::nullopt : std::optional<std::uint64_t>(text_.size());
  }
  bool seek(std::uint64_t offset) override {
    read_ = std::min<std::size_t>(offset, text_.size());
    return true;
  }

 private:
  std::string text_;
  std::optional<DecoderError> end_;
  std::size_t read_ = 0;
};

struct Played {
  std::vector<StereoFrame> frames;
  std::vector<Tags> tags;
  std::optional<DecoderError> error;
};

inline Played play(std::unique_ptr<MediaSource> source) {
  Played played;
  auto decoder =
      AudioSourceDecoder::open(std::move(source), "", [&](const Tags& tags) { played.tags.push_back(tags); });
  if (!decoder) {
    played.error = decoder.error();
    return played;
  }
  OutputFrames output(std::move(*decoder));
  played.frames.resize(48000 * 10);
  played.frames.resize(output.read(played.frames));
  played.error = output.error();
  return played;
}

inline Played play(std::string text, std::optional<DecoderError> end = std::nullopt) {
  return play(std::make_unique<TextSource>(std::move(text), std::move(end)));
}

template <class T>
void append(std::string& out, T value) {
  out.append(reinterpret_cast<const char*>(&value), sizeof value);
}

inline std::string wav(int channels, int rate, const std::vector<std::int16_t>& samples) {
  const auto length = static_cast<std::uint32_t>(2 * samples.size());
  std::string out = "RIFF";
  append<std::uint32_t>(out, 36 + length);
  out += "WAVEfmt ";
  append<std::uint32_t>(out, 16);
  append<std::uint16_t>(out, 1);
  append<std::uint16_t>(out, channels);
  append<std::uint32_t>(out, rate);
  append<std::uint32_t>(out, rate * channels * 2);
  append<std::uint16_t>(out, channels * 2);
  append<std::uint16_t>(out, 16);
  out += "data";
  append(out, length);
  for (const std::int16_t sample : samples) append(out, sample);
  return out;
}

}  // namespace trackvault::player::audio_source_decoder
