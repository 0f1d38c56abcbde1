// The client's connection task: one connection after the other, each with its loops for reading,
// writing and pings, over the exchanges that outlive them. Owned by MqttClient, loop thread only.
//
// Nothing here needs a lock: requests, acknowledgements and pings put whole packets into the outbox,
// which the writing loop empties in order.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "async_mqtt_client/exchanges.h"
#include "async_mqtt_client/mqtt_client.h"
#include "async_mqtt_client/packet.h"

namespace async_mqtt_client {

class Session {
 public:
  Session(const asio::any_io_executor& executor, MqttConnectOptions options);

  Task<> run();
  void disconnect();

  Exchanges exchanges;
  audio_common::Channel<Message> messages;

 private:
  // What lives as long as one connection.
  struct Connection {
    Connection(audio_common::Stream opened, const asio::any_io_executor& executor)
        : stream(std::move(opened)), outbox(executor) {}
    audio_common::Stream stream;
    PacketReader reader;
    Outbox outbox;
    bool accepted = false;  // by CONNACK
    std::string failure;    // the first that ended it
  };
  enum class Ending : std::uint8_t { none, requested, done };
  using Result = std::expected<void, std::string>;

  Task<std::string> connect();  // one connection to its end; gives the reason
  Task<Result> handshake(Connection& connection);
  Task<std::expected<Packet, std::string>> next_packet(Connection& connection);

  Task<> read(Connection& connection);
  Task<> write(Connection& connection);
  Task<> ping(Connection& connection);
  Task<Result> receive(const Packet& publish);
  Result acknowledge(const Packet& packet);
  void disconnect_when_complete();

  asio::any_io_executor executor_;
  MqttConnectOptions options_;
  Connection* connection_ = nullptr;
  bool was_connected_ = false;
  Ending ending_ = Ending::none;
};

}  // namespace async_mqtt_client
