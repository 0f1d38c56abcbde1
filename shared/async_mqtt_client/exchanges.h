// The exchanges between client and broker, each under its packet identifier, which outlive the
// connections: requests until they are acknowledged, QoS 2 messages until they are released, and the
// subscriptions that the broker has granted. State without sockets; what is to be sent goes into the
// outbox of the current connection. Owned by the client's session, loop thread only.
#pragma once

#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/packet.h"

namespace async_mqtt_client {

// The bytes on their way out of one connection, in order.
class Outbox {
 public:
  explicit Outbox(asio::any_io_executor executor) : filled_(std::move(executor)) {}

  void add(std::string_view packet) {
    waiting_ += packet;
    added_ += packet.size();
    filled_.notify_one();
  }
  std::uint64_t added() const { return added_; }  // bytes since the connection was made

  bool empty() const { return waiting_.empty(); }
  Task<> filled() { return filled_.wait(); }
  std::string take() { return std::exchange(waiting_, {}); }

 private:
  std::string waiting_;
  std::uint64_t added_ = 0;
  audio_common::Wakeup filled_;
};

class Exchanges {
 public:
  explicit Exchanges(std::size_t most_exactly_once) : most_exactly_once_(most_exactly_once) {}

  // --- requests ---
  Request publish(std::string_view topic, std::string_view payload, Qos qos, bool retain, Offline offline);
  Request subscribe(const std::vector<TopicFilter>& filters, Offline offline);
  Request unsubscribe(const std::vector<std::string>& filters, Offline offline);

  // --- connections ---
  // Sends what is unfinished. A broker without our session gets the subscriptions first, and every
  // message that it had not acknowledged to the end.
  void resume(Outbox& outbox, bool session_present);
  void written(std::uint64_t count);  // bytes of the outbox that have left, since the connection was made
  void interrupt(std::string_view reason);
  // The client is at its end: all requests fail, also later ones.
  void end(std::string_view reason);
  bool empty() const { return outgoing_.empty() && unreleased_.empty(); }

  // --- packets received ---
  void acknowledged(PacketType type, const Acknowledgement& acknowledgement);
  // A message of QoS 2 that has been delivered before.
  bool is_delivered(const Publish& message) const;
  void accept(const Publish& message);  // it has been delivered, now or before
  void released(PacketId id);

 private:
  struct Exchange {
    PacketId id;
    PacketType awaited;  // the broker's next reply; PUBLISH where there is none (QoS 0)
    std::string packet;  // kept to the end: a broker that lost the session needs it again
    Offline offline;
    std::vector<TopicFilter> filters;  // of SUBSCRIBE and UNSUBSCRIBE
    std::shared_ptr<Request::Outcome> outcome;
    bool sent = false;      // on this connection: before that no reply fits
    std::uint64_t end = 0;  // where the packet ends in the outbox
    bool written = false;   // on any connection
  };
  using Place = std::list<Exchange>::iterator;

  PacketId next_free_id();
  Request submit(std::expected<void, std::string> valid, Exchange exchange);
  void start(Exchange& exchange);  // on this connection
  void start_waiting();
  void send(Exchange& exchange);
  void finish(Place place, std::expected<void, std::string> result);
  std::expected<void, std::string> granted(const Exchange& exchange, std::string_view return_codes);
  void renew_subscriptions();

  std::list<Exchange> outgoing_;  // in the order of submission
  std::unordered_map<PacketId, Place> places_;
  PacketId next_id_ = 1;
  // Delivered messages of QoS 2. On one connection the identifier tells a repeated message from a new one. After a
  // restart the broker may send a message again that it had released, or give its identifier to another: then it takes
  // the broker's word that it repeats itself, and the same content.
  struct Delivered {
    PacketId id;
    std::size_t content;  // hash
  };
  void remember(Delivered message);
  std::vector<Delivered> unreleased_;  // on this connection, awaiting PUBREL
  std::deque<Delivered> remembered_;   // the latest of those released or from earlier connections
  std::map<std::string, Qos> subscribed_;

  struct Unwritten {
    PacketId id;
    std::uint64_t end;
  };
  Outbox* outbox_ = nullptr;  // absent: no connection
  std::deque<Unwritten> unwritten_;
  std::size_t most_exactly_once_;
  std::size_t exactly_once_ = 0;  // QoS 2 publishes started on this connection and not complete
  std::deque<PacketId> waiting_;  // QoS 2 publishes beyond the limit
  std::optional<std::string> ended_;
};

}  // namespace async_mqtt_client
