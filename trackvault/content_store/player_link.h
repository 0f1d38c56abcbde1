// The store's side of the player socket: player processes connect, name themselves, ask for their next item and report
// what they do. Owned by the start-up, which awaits stop(); the loop's thread.
#pragma once

#include <boost/asio/local/stream_protocol.hpp>
#include <expected>
#include <optional>
#include <string>

#include "audio_common/clock.h"
#include "audio_common/task.h"
#include "rpc/rpc_transport.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::content_store {

class PlayerLink {
 public:
  PlayerLink(const audio_common::asio::any_io_executor& executor, Trackvault& store,
             audio_common::Clock& clock = audio_common::system_clock())
      : store_(store), clock_(clock), listener_(executor), connections_(executor) {}

  // Takes the place of what an earlier run left at the path.
  std::expected<void, std::string> listen(const std::string& path);
  // Accepts and serves until cancelled.
  Task<> run();
  Task<> stop() { return connections_.stop(); }

 private:
  using Protocol = audio_common::asio::local::stream_protocol;

  Task<> serve_connection(audio_common::Stream stream);
  Task<> serve_requests(std::shared_ptr<rpc::RpcTransport> link);

  Trackvault& store_;
  audio_common::Clock& clock_;
  Protocol::acceptor listener_;
  audio_common::Tasks connections_;
};

}  // namespace trackvault::content_store
