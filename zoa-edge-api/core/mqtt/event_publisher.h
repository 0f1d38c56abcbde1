// The service's events on the external broker: numbered, cut into chunks, in the order of the calls. Owned by the
// service, on the loop's thread. No call waits; what happens while the link is down is not kept, since the center is
// told the whole state when it connects. Only the removal of a retained state is made up for.
//
// `on_loss` is called when others were lost, as on a full disk: the center is to be told the whole state again.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "audio_common/clock.h"
#include "postwire/postwire_client.h"
#include "zoa-edge-api/core/api_router/request_context.h"
#include "zoa-edge-api/core/db/db_manager.h"

namespace zoa_edge_api {

// Pieces of at most 100,000 bytes, cut between characters, whose envelopes fit the link also when they are escaped.
std::vector<std::string_view> cut_into_chunks(std::string_view payload);

class EventPublisher {
 public:
  EventPublisher(audio_common::asio::any_io_executor executor, const Uuid& site_id, postwire::PostWireClient link,
                 DbManager& db, audio_common::Clock& clock, std::function<void()> on_loss);

  Task<> run();  // until close() and the last event before it
  void close() { queue_.close(); }

  bool is_connected() const { return is_connected_; }
  void set_connected(bool connected);

  void publish(const ActiveState& state);
  void publish_site_status(Result<std::string> status);

 private:
  struct Event {
    std::string topic;
    std::string payload;  // empty: the broker is to forget the topic; it has no envelope and no number
    bool retain = false;
  };
  void enqueue(Event event);
  Task<Result<std::uint32_t>> take_sequence_numbers(std::uint32_t count);
  void send(const Event& event, std::uint32_t sequence_number);

  std::string site_;  // the beginning of every topic
  postwire::PostWireClient link_;
  DbManager& db_;
  audio_common::Clock& clock_;
  std::function<void()> on_loss_;
  audio_common::Channel<Event> queue_;
  std::set<std::string> to_forget_;  // topics, until the link is back
  bool is_connected_ = false;
};

}  // namespace zoa_edge_api
