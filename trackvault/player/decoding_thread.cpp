#include "trackvault/player/decoding_thread.h"

#include <cassert>
#include <pthread.h>
#include <signal.h>

#include "audio_common/logging.h"
#include "trackvault/player/audio_source_decoder/packet.h"
#include "trackvault/player/station_waits.h"

namespace trackvault::player {

using audio_common::Task;
using namespace audio_source_decoder;
using std::chrono::microseconds;
using std::chrono::milliseconds;

namespace {

constexpr milliseconds speed_test_tick{100};
constexpr int most_packets_without_duration = 99;  // in a tick

// Fails as the stream does. False: the item was stopped.
template <class Blocks>
std::expected<bool, DecoderError> pass_speed_test(AudioSourceDecoder& decoder, Blocks& blocks) {
  struct Kept {
    std::unique_ptr<Packet> packet;
    microseconds duration;
  };
  std::deque<Kept> window;  // the last seconds of the stream: what will be played first
  microseconds window_duration{}, received{};
  const auto start = std::chrono::steady_clock::now();
  for (milliseconds elapsed = speed_test_tick; received < station_waits::speed_test; elapsed += speed_test_tick) {
    int without_duration = 0;
    while (received < elapsed) {
      auto packet = decoder.take_packet();
      if (!packet) return std::unexpected(packet.error());
      if (!*packet) return std::unexpected(DecoderError{DecoderError::Kind::DecodeUnderrun, ""});
      const auto duration = decoder.packet_duration(**packet);
      if (!duration) return std::unexpected(duration.error());
      if (*duration == microseconds(0) && ++without_duration > most_packets_without_duration) {
        return std::unexpected(
            DecoderError{DecoderError::Kind::RefusedPotentiallyMalicious, "outrageous number of duration 0 packets"});
      }
      received += *duration;
      window_duration += *duration;
      window.push_back({std::move(*packet), *duration});
      while (window_duration > station_waits::prefetch) {
        window_duration -= window.front().duration;
        window.pop_front();
      }
    }
    if (!blocks.sleep_until(start + elapsed)) return false;
  }
  for (Kept& kept : window) decoder.queued_packets().push_back(std::move(kept.packet));
  audio_common::log::info("tk_player::pipeline", "Speed test passed {}s! Transitioning to playback.",
                          station_waits::speed_test.count());
  return true;
}

}  // namespace

std::unique_ptr<DecodingThread> DecodingThread::for_file(const audio_common::asio::any_io_executor& executor,
                                                         std::string path,
                                                         AudioSourceDecoder::MetadataCallback callback) {
  std::unique_ptr<DecodingThread> item(new DecodingThread(executor, nullptr));
  item->start([path = std::move(path), callback = std::move(callback)](Blocks&) {
    return open_decoder_blocking(path, callback);
  });
  return item;
}

std::unique_ptr<DecodingThread> DecodingThread::for_stream(const audio_common::asio::any_io_executor& executor,
                                                           std::shared_ptr<LiveInput> input,
                                                           std::unique_ptr<MediaSource> source, bool speed_test,
                                                           AudioSourceDecoder::MetadataCallback callback) {
  std::unique_ptr<DecodingThread> item(new DecodingThread(executor, input));
  // std::function wants what can be copied.
  auto shared_source = std::make_shared<std::unique_ptr<MediaSource>>(std::move(source));
  item->start([=, callback = std::move(callback)](Blocks& blocks) -> Opened {
    auto decoder = open_and_prefetch_blocking(std::move(*shared_source), station_waits::prefetch, callback);
    input->reads_wait = false;
    if (!decoder || !speed_test) return decoder;
    const auto passed = pass_speed_test(*decoder, blocks);
    if (!passed) return std::unexpected(passed.error());
    return decoder;
  });
  return item;
}

void DecodingThread::start(std::function<Opened(Blocks&)> open) {
  // Signals are for the loop.
  sigset_t all, old;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &old);
  thread_ = std::thread([blocks = blocks_, ended = ended_, open = std::move(open)] {
    pthread_setname_np(pthread_self(), "decoder");
    auto decoder = open(*blocks);
    if (!decoder) {
      blocks->send_blocking(std::unexpected(decoder.error()));
    } else {
      OutputFrames frames(std::move(*decoder));
      for (bool more = true; more;) {
        Block block(frames_per_block);
        block.resize(frames.read(block));
        const bool full = block.size() == frames_per_block;
        more = (block.empty() || blocks->send_blocking(std::move(block))) && full;
      }
      blocks->send_blocking(frames.error() ? DecodedItem(std::unexpected(*frames.error())) : DecodedItem(Block()));
    }
    ended->close();
  });
  pthread_sigmask(SIG_SETMASK, &old, nullptr);
}

DecodingThread::~DecodingThread() { assert(!thread_.joinable()); }

Task<DecodedItem> DecodingThread::next() {
  auto item = co_await blocks_->receive();
  if (!item) co_return Block();
  co_return std::move(*item);
}

Task<> DecodingThread::stop() {
  blocks_->close();
  if (input_) input_->close();
  co_await ended_->receive();
  if (thread_.joinable()) thread_.join();
}

}  // namespace trackvault::player
