// The API's clients that listen: each gets the whole state when it comes and every change from then on, as JSON-RPC
// notifications. One text is made for all of them.
//
// Owned by the store object; the loop's thread.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "audio_common/task.h"
#include "http/json_rpc.h"
#include "trackvault/tk_shared/content_change.h"
#include "trackvault/tk_shared/full_state.h"

namespace trackvault::content_store {

class Subscribers {
 public:
  Subscribers(audio_common::asio::any_io_executor executor, std::function<tk_shared::FullState()> full_state)
      : full_state_(std::move(full_state)), joining_(std::move(executor)) {}

  // Ends when the client has the whole state. Its text is made on the pool; one client comes in at a time.
  audio_common::Task<std::uint32_t> add(std::shared_ptr<http::Outgoing> client);
  void remove(std::uint32_t number) { clients_.erase(number); }

  void publish_changes(tk_shared::Changes changes);

 private:
  using Text = http::Outgoing::Text;

  std::function<tk_shared::FullState()> full_state_;
  std::map<std::uint32_t, std::shared_ptr<http::Outgoing>> clients_;
  std::uint32_t next_number_ = 0;

  audio_common::Mutex joining_;
  // The whole state as text, and what was published since. Lives as long as somebody makes or reads that text, and
  // serves whoever comes meanwhile: when the store has started again, all clients come at once.
  struct State {
    std::string text;
    std::vector<Text> published_since;
  };
  std::weak_ptr<State> state_;
};

}  // namespace trackvault::content_store
