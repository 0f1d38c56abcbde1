// A web-radio stream on its way from the loop, where it arrives, to the decoder's thread.
#pragma once

#include <atomic>
#include <expected>
#include <memory>
#include <string>

#include "http/client.h"
#include "trackvault/player/audio_source_decoder/media_source.h"
#include "trackvault/player/thread_channel.h"

namespace trackvault::player {

// A block of the stream, or why there are no more.
using LiveItem = std::expected<std::string, audio_source_decoder::DecoderError>;
inline constexpr std::size_t most_live_blocks = 100;

class LiveInput : public ThreadChannel<LiveItem> {
 public:
  explicit LiveInput(const audio_common::asio::any_io_executor& executor) : ThreadChannel(executor, most_live_blocks) {}

  // While the decoder is being opened its reads wait for data; later an empty channel is an underrun.
  std::atomic<bool> reads_wait = true;
};

// Decoder's thread.
class LiveMediaSource final : public audio_source_decoder::MediaSource {
 public:
  explicit LiveMediaSource(std::shared_ptr<LiveInput> input) : input_(std::move(input)) {}
  std::expected<std::size_t, audio_source_decoder::DecoderError> read(std::span<std::byte> buffer) override;

 private:
  std::shared_ptr<LiveInput> input_;
  std::string block_;
  std::size_t read_ = 0;  // of the block
};

// Loop. Feeds the channel until the body ends, which no station's should, or the channel is closed.
audio_common::Task<> feed_live_input(std::unique_ptr<http::Download> body, std::shared_ptr<LiveInput> input);

}  // namespace trackvault::player
