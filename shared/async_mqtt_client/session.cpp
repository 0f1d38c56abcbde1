#include "async_mqtt_client/session.h"

#include <algorithm>
#include <array>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/write.hpp>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "base/at_end.h"

namespace async_mqtt_client {

namespace {

namespace log = audio_common::log;

constexpr std::string_view monitor = "async_mqtt_client::connection_monitor";
constexpr std::size_t most_undelivered = 100;

std::string refusal(std::uint8_t return_code) {
  static constexpr std::array<std::string_view, 6> reasons = {"",
                                                              "unacceptable protocol version",
                                                              "identifier rejected",
                                                              "server unavailable",
                                                              "bad user name or password",
                                                              "not authorized"};
  return fmt::format("connection refused by the broker: {} (code {})",
                     return_code < reasons.size() ? reasons[return_code] : "unknown reason", return_code);
}

}  // namespace

Session::Session(const asio::any_io_executor& executor, MqttConnectOptions options)
    : exchanges(options.most_exactly_once),
      messages(executor, most_undelivered),
      executor_(executor),
      options_(std::move(options)) {}

Task<> Session::run() {
  const base::AtEnd end([this] {
    exchanges.end("client has ended");
    messages.close();
  });
  for (;;) {
    const std::string failure = co_await connect();
    const auto cancellation = co_await asio::this_coro::cancellation_state;
    if (ending_ == Ending::done || cancellation.cancelled() != asio::cancellation_type::none) co_return;
    log::warn("async_mqtt_client::connection_establish", "MQTT connection error. Details: {}", failure);
    if (!options_.reconnect_delay) co_return;
    co_await options_.clock->sleep(*options_.reconnect_delay);
    if (ending_ == Ending::done) co_return;
  }
}

Task<std::string> Session::connect() {
  auto stream = co_await options_.connector();
  if (!stream) co_return stream.error();
  if (ending_ == Ending::done) co_return "";

  Connection connection(std::move(*stream), executor_);
  connection_ = &connection;
  const base::AtEnd end([&] {
    connection_ = nullptr;
    exchanges.interrupt(connection.failure);
  });
  const Result accepted = co_await handshake(connection);
  if (!accepted) co_return accepted.error();

  std::vector<Task<>> loops;
  loops.push_back(read(connection));
  loops.push_back(write(connection));
  loops.push_back(ping(connection));
  co_await audio_common::race(std::move(loops));
  co_return connection.failure;
}

Task<Session::Result> Session::handshake(Connection& connection) {
  const std::string request = connect_packet(options_);
  const auto [error, sent] =
      co_await asio::async_write(connection.stream, asio::buffer(request), asio::as_tuple(asio::use_awaitable));
  if (error) co_return std::unexpected(error.message());

  const auto packet = co_await next_packet(connection);
  if (!packet) co_return std::unexpected(packet.error());
  if (packet->type != PacketType::connack) {
    co_return std::unexpected(fmt::format("wrong connect reply {}", name(packet->type)));
  }
  const auto reply = read_connack(*packet);
  if (!reply) co_return std::unexpected(reply.error());
  if (reply->return_code != 0) co_return std::unexpected(refusal(reply->return_code));

  options_.clean_session = false;
  connection.accepted = true;
  exchanges.resume(connection.outbox, reply->session_present);
  const bool is_first = !std::exchange(was_connected_, true);
  if (!is_first && options_.on_reconnected) options_.on_reconnected();
  disconnect_when_complete();
  co_return Result();
}

Task<std::expected<Packet, std::string>> Session::next_packet(Connection& connection) {
  for (;;) {
    const auto packet = connection.reader.next();
    if (!packet) co_return std::unexpected(packet.error());
    if (*packet) co_return **packet;
    const auto room = connection.reader.room();
    const auto [error, count] = co_await connection.stream.async_read_some(asio::buffer(room.data(), room.size()),
                                                                           asio::as_tuple(asio::use_awaitable));
    if (error) co_return std::unexpected(error.message());
    connection.reader.added(count);
  }
}

Task<> Session::read(Connection& connection) {
  Result handled;
  while (handled) {
    const auto packet = co_await next_packet(connection);
    if (!packet) {
      handled = std::unexpected(packet.error());
    } else if (packet->type == PacketType::publish) {
      handled = co_await receive(*packet);
    } else {
      handled = acknowledge(*packet);
    }
    disconnect_when_complete();
  }
  if (connection.failure.empty()) connection.failure = handled.error();
}

Task<Session::Result> Session::receive(const Packet& packet) {
  const auto publish = read_publish(packet);
  if (!publish) co_return std::unexpected(publish.error());
  if (!exchanges.is_delivered(*publish)) {
    Message message{std::string(publish->topic), std::string(publish->payload)};
    // While the user leaves no room, nothing further is read; requests and pings go on.
    const bool delivered = co_await messages.send(std::move(message));
    if (!delivered) log::warn(monitor, "MQTT message received but delivery to user failed.");
  }
  exchanges.accept(*publish);
  co_return Result();
}

Session::Result Session::acknowledge(const Packet& packet) {
  switch (packet.type) {
    case PacketType::puback:
    case PacketType::pubrec:
    case PacketType::pubrel:
    case PacketType::pubcomp:
    case PacketType::suback:
    case PacketType::unsuback:
      break;
    default:
      return {};  // PINGRESP, and what only a client may send
  }
  const auto acknowledgement = read_acknowledgement(packet);
  if (!acknowledgement) return std::unexpected(acknowledgement.error());
  if (packet.type == PacketType::pubrel) {
    exchanges.released(acknowledgement->id);
  } else {
    exchanges.acknowledged(packet.type, *acknowledgement);
  }
  return {};
}

Task<> Session::write(Connection& connection) {
  std::uint64_t written = 0;
  for (;;) {
    while (connection.outbox.empty()) {
      if (ending_ == Ending::done) co_return;
      co_await connection.outbox.filled();
    }
    const std::string bytes = connection.outbox.take();
    const auto [error, count] =
        co_await asio::async_write(connection.stream, asio::buffer(bytes), asio::as_tuple(asio::use_awaitable));
    written += count;
    exchanges.written(written);
    disconnect_when_complete();
    if (!error) continue;
    if (connection.failure.empty()) connection.failure = error.message();
    co_return;
  }
}

Task<> Session::ping(Connection& connection) {
  const std::chrono::seconds period(std::max<int>(options_.keep_alive, 2) - 1);
  for (auto next = options_.clock->steady() + period;; next += period) {
    co_await options_.clock->sleep_until(next);
    connection.outbox.add(pingreq_packet);
  }
}

void Session::disconnect() {
  log::info(monitor, "Disconnect will be performed as soon as possible.");
  if (ending_ != Ending::none) return;
  if (connection_ && connection_->accepted) {
    ending_ = Ending::requested;
    return disconnect_when_complete();
  }
  ending_ = Ending::done;
  if (connection_) connection_->stream.close();  // it waits for CONNACK
}

void Session::disconnect_when_complete() {
  if (ending_ != Ending::requested || !connection_ || !exchanges.empty()) return;
  log::info(monitor, "Attempting to write disconnect packet.");
  connection_->outbox.add(disconnect_packet);
  ending_ = Ending::done;
}

}  // namespace async_mqtt_client
