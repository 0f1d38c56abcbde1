// One connection to the store and the playback that hangs on it. Loop thread; await stop() before its end.
#pragma once

#include <memory>
#include <string>

#include "audio_common/stream.h"
#include "rpc/rpc_transport.h"
#include "trackvault/player/playback_task_handle.h"

namespace trackvault::player {

class StoreConnection {
 public:
  StoreConnection(const audio_common::asio::any_io_executor& executor, audio_common::Clock& clock, http::Client& client,
                  const alsa_direct_syscalls::PcmConfig& pcm_config, audio_common::Stream stream);

  // Names the player, then does what the store asks until the link breaks.
  audio_common::Task<> serve(std::string player_id);
  audio_common::Task<> stop();

 private:
  audio_common::Task<> serve_request(const rpc::Request& request);

  std::shared_ptr<rpc::RpcTransport> link_;
  std::shared_ptr<Feedback> feedback_;
  PlaybackTaskHandle handle_;
  audio_common::Tasks tasks_;
};

}  // namespace trackvault::player
