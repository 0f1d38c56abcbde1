// Keeps the center's picture of the site up to date: the status whenever it has changed, at most once a second, and
// with every active state whenever the link connects. Owned by the service, on the loop's thread. Costs nothing while
// nothing changes or the link is down.
#pragma once

#include <optional>
#include <string_view>

#include "zoa-edge-api/core/api_router/api_router.h"
#include "zoa-edge-api/core/mqtt/event_publisher.h"

namespace zoa_edge_api {

class StatusReporter {
 public:
  StatusReporter(audio_common::asio::any_io_executor executor, ApiRouter& router, const LeaderClient& leader,
                 const DbReader& db, EventPublisher& events, audio_common::Clock& clock)
      : router_(router), leader_(leader), db_(db), events_(events), clock_(clock), due_(std::move(executor)) {}

  Task<> run();  // until it is cancelled

  void look_again();
  void site_changed(std::string_view collection);
  void link_connected();
  void publish_states_again();
  void events_were_lost();  // goes out after the next notification: what lost them may last

 private:
  Task<> let_a_short_turn_end();
  Result<std::string> publish_states_and_build();
  void publish_if_new(Result<std::string> status);

  ApiRouter& router_;
  const LeaderClient& leader_;
  const DbReader& db_;
  EventPublisher& events_;
  audio_common::Clock& clock_;
  audio_common::Wakeup due_;
  bool is_due_ = false;
  bool states_are_due_ = false;
  std::optional<std::size_t> published_;  // the hash of the last text, which may be half a megabyte
};

}  // namespace zoa_edge_api
