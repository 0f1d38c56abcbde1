// A playback from its first item to its end: asks the store what comes next, decodes it, writes it to the
// sound card, reports, and asks again. The card stays open from one item to the next, so that they follow
// without a gap. Loop thread; owned by the playback task handle, which awaits stop() before its end.
#pragma once

#include <memory>
#include <optional>

#include "audio_common/clock.h"
#include "http/client.h"
#include "http/retry.h"
#include "rpc/rpc_transport.h"
#include "trackvault/player/alsa_direct_syscalls/async_pcm.h"
#include "trackvault/player/decoding_thread.h"
#include "trackvault/player/feedback.h"
#include "trackvault/player/station_retry.h"

namespace trackvault::player {

// What a player's playback works with. It outlives the playback.
struct Surroundings {
  audio_common::asio::any_io_executor executor;
  audio_common::Clock& clock;
  http::Client& client;
  std::shared_ptr<rpc::RpcTransport> link;
  std::shared_ptr<Feedback> feedback;
  alsa_direct_syscalls::PcmConfig pcm_config;
};

class PlaybackTask {
 public:
  explicit PlaybackTask(Surroundings& surroundings);

  // From the moment when nothing more will be played; the sound card may still be playing out.
  bool ended() const { return ended_; }
  // Skips the rest of the current item. False when the playback has ended.
  bool skip();

  audio_common::Task<> wait() { return running_.wait(); }
  // Silence at once: what the sound card still holds is dropped.
  audio_common::Task<> stop();

 private:
  using DecoderError = audio_source_decoder::DecoderError;
  using File = tk_shared::get_next_reply::File;
  using Stream = tk_shared::get_next_reply::Stream;
  // How one attempt at an item went.
  using Attempt = std::expected<void, DecoderError>;

  // A stream, and what it carries from one attempt to the next.
  struct StreamItem {
    StreamItem(Stream its_stream, const http::RetryLadder& its_ladder)
        : stream(std::move(its_stream)), ladder(its_ladder) {}

    Stream stream;
    http::RetryLadder ladder;
    std::optional<Retry> retry;    // none: the first attempt
    std::size_t frames_heard = 0;  // in this attempt
    bool was_ever_heard = false;
  };

  audio_common::Task<> run();
  audio_common::Task<> end(tk_shared::PlayerStatus status);
  audio_common::Task<> play_item(File file);
  audio_common::Task<> play_item(Stream stream);

  // Runs the attempt until it ends or a skip comes; empty when skipped.
  audio_common::Task<std::optional<Attempt>> unless_skipped(audio_common::Task<Attempt> attempt);
  audio_common::Task<> store_result(audio_common::Task<Attempt> attempt);
  audio_common::Task<> end_attempt();

  // What an attempt works with is its own: it may outlive the cancelled task that waits for it.
  audio_common::Task<Attempt> play_file(std::string path);
  audio_common::Task<Attempt> play_stream(std::shared_ptr<StreamItem> item);
  void prepare_retry(const DecoderError& error, StreamItem& item);
  audio_common::Task<Attempt> play_decoded(StreamItem* stream);
  audio_common::Task<> play_block(const Block& block);
  audio_common::Task<> open_pcm();
  void report_playing();

  Surroundings& surroundings_;
  Feedback& feedback_;
  bool ended_ = false;
  bool skipped_ = false;  // the current item
  std::unique_ptr<alsa_direct_syscalls::AsyncPcm> pcm_;
  bool playing_is_known_ = false;  // to the store

  // The attempt at the current item.
  std::unique_ptr<DecodingThread> decoder_;
  std::optional<Attempt> result_;
  audio_common::Wakeup progress_;
  audio_common::Tasks feeder_;
  audio_common::Tasks attempt_;
  audio_common::Tasks running_;
};

}  // namespace trackvault::player
