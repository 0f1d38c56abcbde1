// The MQTT 3.1.1 client with which the services talk to the site's broker. Exchanges outlive
// connections: what was submitted is carried out on this connection or on a later one.
//
// The client belongs to the task that made it and lives on the loop thread; every member may be
// called from any task there. Its owner runs `run()` beside its own work and keeps the client until
// that task has ended. Cancelling the task ends the client.
//
//   MqttClient client(executor, {.client_id = "cuecaster-4711",
//                                .connector = unix_connector("/run/sitewright/mosquitto/local/broker.sock"),
//                                .on_reconnected = [&] { publish_retained_messages(); }});
//   tasks.spawn(client.run());
//   auto subscribed = client.subscribe({{"site/+/state", Qos::at_least_once}});
//   const auto granted = co_await subscribed.done();
//   client.publish("site/1/midnight", "{}", Qos::exactly_once, false);  // goes its way without us
//   while (auto message = co_await client.messages().receive()) { ... }
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "async_mqtt_client/qos.h"
#include "audio_common/clock.h"
#include "audio_common/stream.h"
#include "audio_common/task.h"

namespace async_mqtt_client {

namespace asio = boost::asio;
using audio_common::Task;

struct Message {
  std::string topic;
  std::string payload;
};

struct TopicFilter {
  std::string filter;
  Qos qos = Qos::at_most_once;
};

// What the broker publishes for a client that vanishes.
struct Will {
  std::string topic;
  std::string message;
  Qos qos = Qos::at_most_once;
  bool retain = false;
};

// Opens the byte stream to the broker, once per connection attempt; an error text where that fails.
using Connector = std::function<Task<std::expected<audio_common::Stream, std::string>>()>;
Connector unix_connector(std::string path);

struct MqttConnectOptions {
  std::string client_id;
  Connector connector;
  std::uint16_t keep_alive = 10;  // seconds
  bool clean_session = false;     // for the first connection only; later ones always resume
  // Absent: the first failure ends the client.
  std::optional<std::chrono::milliseconds> reconnect_delay = std::chrono::seconds(1);
  std::optional<Will> will;
  // QoS 2 publishes under way at once; the others wait their turn. Brokers allow 20 unless configured
  // otherwise, a QoS 1 publish counts among them while it is handled, and one too many is acknowledged
  // but lost, before the broker ends the connection.
  std::size_t most_exactly_once = 19;
  // Every connection after the first. Subscriptions and unfinished exchanges are renewed by the client
  // itself; retained messages are the owner's to publish again: a broker that was killed comes back with
  // what it had last written to disk, older than what it has acknowledged, also when it still knows the
  // client. Called on the loop thread; it may submit requests, and must not wait.
  std::function<void()> on_reconnected;
  audio_common::Clock* clock = &audio_common::system_clock();
};

// What becomes of a request that can't be sent now.
enum class Offline : std::uint8_t {
  keep,  // it is sent on the next connection
  fail,  // it ends with an error
};

// A submitted request. Dropping it changes nothing about the exchange.
class Request {
 public:
  // Waits for the end of the exchange: the written PUBLISH for QoS 0, else PUBACK, PUBCOMP, SUBACK
  // or UNSUBACK. Fails when the broker refused a filter, when the request could not be sent and was
  // not to be kept, and when the client ended first.
  Task<std::expected<void, std::string>> done() const { return wait(outcome_); }

 private:
  friend class Exchanges;
  struct Outcome;
  static Task<std::expected<void, std::string>> wait(std::shared_ptr<Outcome> outcome);
  explicit Request(std::shared_ptr<Outcome> outcome) : outcome_(std::move(outcome)) {}
  std::shared_ptr<Outcome> outcome_;
};

class Session;

class MqttClient {
 public:
  MqttClient(asio::any_io_executor executor, MqttConnectOptions options);
  MqttClient(const MqttClient&) = delete;
  ~MqttClient();

  // Connects and reconnects until `disconnect` has done its work, or, without a reconnect delay,
  // until the first failure, whose text is then logged.
  Task<> run();

  // Submitting never waits. A topic with wildcards, a filter without sense, or a text longer than
  // 65535 bytes ends the request with an error.
  Request publish(std::string_view topic, std::string_view payload, Qos qos, bool retain,
                  Offline offline = Offline::keep);
  Request subscribe(const std::vector<TopicFilter>& filters, Offline offline = Offline::keep);
  Request unsubscribe(const std::vector<std::string>& filters, Offline offline = Offline::keep);

  // Received messages in the order of their arrival. It holds 100; while it is full the client reads
  // nothing more, so that the broker waits. Its end says that the client has ended. Who wants no more
  // messages closes it: they are then acknowledged and dropped.
  audio_common::Channel<Message>& messages();

  // Ends the client as soon as all exchanges are complete; at once where there is no connection.
  void disconnect();

 private:
  std::shared_ptr<Session> session_;
};

}  // namespace async_mqtt_client
