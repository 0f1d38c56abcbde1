// The thread that decodes one item, a block or two ahead of the sound card, so that a slow card, a slow
// disk and a stop don't wait for each other. Made, read and stopped on the loop; stop it before its end.
#pragma once

#include <expected>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "trackvault/player/audio_source_decoder/output_frames.h"
#include "trackvault/player/live_media_source.h"
#include "trackvault/player/thread_channel.h"

namespace trackvault::player {

inline constexpr std::size_t frames_per_block = 4800;  // 100 ms

// The next frames of the item, fewer than a block only at its end; none: it has ended.
using Block = std::vector<audio_source_decoder::StereoFrame>;
using DecodedItem = std::expected<Block, audio_source_decoder::DecoderError>;

class DecodingThread {
 public:
  static std::unique_ptr<DecodingThread> for_file(const audio_common::asio::any_io_executor& executor, std::string path,
                                                  audio_source_decoder::AudioSourceDecoder::MetadataCallback callback);

  // The source reads from the input, which is closed when the thread is stopped. The speed test reads the stream for a
  // while, as fast as it arrives, before it is played again after an underrun.
  static std::unique_ptr<DecodingThread> for_stream(
      const audio_common::asio::any_io_executor& executor, std::shared_ptr<LiveInput> input,
      std::unique_ptr<audio_source_decoder::MediaSource> source, bool speed_test,
      audio_source_decoder::AudioSourceDecoder::MetadataCallback callback);

  ~DecodingThread();

  audio_common::Task<DecodedItem> next();
  audio_common::Task<> stop();

 private:
  using Blocks = ThreadChannel<DecodedItem>;
  using Opened = std::expected<audio_source_decoder::AudioSourceDecoder, audio_source_decoder::DecoderError>;

  DecodingThread(const audio_common::asio::any_io_executor& executor, std::shared_ptr<LiveInput> input)
      : blocks_(std::make_shared<Blocks>(executor, 2)),
        ended_(std::make_shared<Blocks>(executor, 1)),
        input_(std::move(input)) {}
  void start(std::function<Opened(Blocks&)> open);

  std::shared_ptr<Blocks> blocks_;
  std::shared_ptr<Blocks> ended_;  // closed by the thread's last act
  std::shared_ptr<LiveInput> input_;
  std::thread thread_;
};

}  // namespace trackvault::player
