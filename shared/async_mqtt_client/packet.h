// MQTT 3.1.1 packets as bytes: what a client writes, and what it reads. Plain functions and a buffer,
// free of sockets.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "async_mqtt_client/mqtt_client.h"

namespace async_mqtt_client {

using PacketId = std::uint16_t;  // never 0

enum class PacketType : std::uint8_t {
  connect = 1,
  connack,
  publish,
  puback,
  pubrec,
  pubrel,
  pubcomp,
  subscribe,
  suback,
  unsubscribe,
  unsuback,
  pingreq,
  pingresp,
  disconnect,
};
std::string_view name(PacketType type);  // "PINGRESP"

// --- writing ---

std::string connect_packet(const MqttConnectOptions& options);
// The identifier travels with QoS 1 and 2 only.
std::string publish_packet(std::string_view topic, std::string_view payload, Qos qos, bool retain, PacketId id);
void mark_as_repeated(std::string& publish_packet);
std::string subscribe_packet(PacketId id, const std::vector<TopicFilter>& filters);
std::string unsubscribe_packet(PacketId id, const std::vector<std::string>& filters);
// PUBACK, PUBREC, PUBREL or PUBCOMP.
std::string reply_packet(PacketType type, PacketId id);
inline constexpr std::string_view pingreq_packet("\xC0\x00", 2);
inline constexpr std::string_view disconnect_packet("\xE0\x00", 2);

// What a broker ends the connection for; an error text where a packet must not be sent.
std::expected<void, std::string> check_topic(std::string_view topic);
std::expected<void, std::string> check_filter(std::string_view filter);
std::expected<void, std::string> check_size(std::size_t body_size);

// --- reading ---

// One packet, lying in the reader's buffer until more bytes are added.
struct Packet {
  PacketType type;
  std::uint8_t flags;
  std::string_view body;
};

// Cuts the byte stream into packets. The buffer grows with what arrives, not with what is announced.
class PacketReader {
 public:
  std::span<char> room();  // where the next bytes go
  void added(std::size_t count) { end_ += count; }
  // Empty while the packet is incomplete; an error text where the bytes are no packet.
  std::expected<std::optional<Packet>, std::string> next();

 private:
  std::string buffer_;
  std::size_t begin_ = 0, end_ = 0;
};

struct Connack {
  bool session_present;
  std::uint8_t return_code;
};
struct Publish {
  std::string_view topic, payload;
  Qos qos;
  PacketId id;    // 0 for QoS 0
  bool repeated;  // DUP: the broker can't know whether it arrived before
};
struct Acknowledgement {
  PacketId id;
  std::string_view return_codes;  // SUBACK: one byte for each filter
};

std::expected<Connack, std::string> read_connack(const Packet& packet);
std::expected<Publish, std::string> read_publish(const Packet& packet);
// PUBACK, PUBREC, PUBREL, PUBCOMP, SUBACK and UNSUBACK.
std::expected<Acknowledgement, std::string> read_acknowledgement(const Packet& packet);

}  // namespace async_mqtt_client
