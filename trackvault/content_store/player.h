// The store's hands on its player processes. All of it belongs to the loop's thread.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "audio_common/task.h"
#include "rpc/rpc_transport.h"

namespace trackvault::content_store {

// Commands to one player. They are sent without waiting for it; one that gets lost is made up for when the process
// connects again, because it is then told to play. Owned by the player's entry in the registry.
class Player {
 public:
  virtual ~Player() = default;
  // The process has connected; replaces an earlier connection.
  virtual void attach(std::shared_ptr<rpc::RpcTransport> connection) = 0;
  virtual void play() = 0;
  virtual void stop() = 0;
  virtual void force_next() = 0;  // the rest of the current item is skipped
};

// Starts and ends the processes. What is asked for last counts and is brought about without anybody waiting for it.
// Made by the start-up, which awaits stop_all() before it lets go of it.
class PlayerFactory {
 public:
  virtual ~PlayerFactory() = default;
  virtual std::unique_ptr<Player> create(const std::string& id) = 0;
  // The player won't come back: its source goes from the audio routing service, too, which has that long to answer.
  virtual void remove(const std::string& id, std::chrono::milliseconds unregister_time) = 0;
  // Until everything asked for is done. A bus that doesn't answer holds nobody up for longer than that.
  virtual audio_common::Task<> wait(std::chrono::seconds at_most) = 0;
  // Ends all processes, without a second try. Of those removed before, the sources go too; the others keep theirs.
  virtual audio_common::Task<> stop_all() = 0;
};

}  // namespace trackvault::content_store
