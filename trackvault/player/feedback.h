// Everything that a player tells the store about its playback, in the order in which it is sent. Senders
// never wait and never see the link's errors: its owner notices a broken link and connects anew.
#pragma once

#include <deque>
#include <memory>
#include <mutex>

#include "audio_common/task.h"
#include "rpc/rpc_transport.h"
#include "trackvault/player/audio_source_decoder/audio_source_decoder.h"
#include "trackvault/tk_shared/player_messages.h"

namespace trackvault::player {

class Feedback : public std::enable_shared_from_this<Feedback> {
 public:
  Feedback(audio_common::asio::any_io_executor executor, std::shared_ptr<rpc::RpcTransport> link)
      : executor_(std::move(executor)), link_(std::move(link)) {}

  // Any thread. What the loop sends is on the link before its next request is.
  void send(tk_shared::TKPlayerEvent event);
  void send_status(tk_shared::PlayerStatus status) { send(std::move(status)); }
  void send_streaming_status(tk_shared::StreamingStatus status) { send(std::move(status)); }
  // A title "Band - Song" without an artist is taken apart.
  void send_metadata(tk_shared::Metadata metadata);

  // For a decoder, which calls it on its thread.
  audio_source_decoder::AudioSourceDecoder::MetadataCallback metadata_callback();

 private:
  void forward();

  audio_common::asio::any_io_executor executor_;
  std::shared_ptr<rpc::RpcTransport> link_;
  std::mutex mutex_;
  std::deque<tk_shared::TKPlayerEvent> events_;  // only until the loop's next turn
};

}  // namespace trackvault::player
