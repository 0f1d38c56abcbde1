#include "async_mqtt_client/packet.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <fmt/format.h>

#include "json/utf8.h"

namespace async_mqtt_client {

namespace {

constexpr std::size_t longest_text = 65535;
constexpr std::ptrdiff_t most_levels = 200;
constexpr std::size_t longest_body = 268'435'455;
constexpr std::uint8_t repeated_flag = 0x08;

// The fixed header's flags that a packet type requires; PUBLISH carries its own.
constexpr std::uint8_t required_flags(PacketType type) {
  return type == PacketType::pubrel || type == PacketType::subscribe || type == PacketType::unsubscribe ? 2 : 0;
}

class Writer {
 public:
  Writer(PacketType type, std::uint8_t flags, std::size_t body_size) {
    packet_.reserve(body_size + 5);
    packet_ += static_cast<char>(static_cast<unsigned>(type) << 4 | flags);
    do {
      packet_ += static_cast<char>((body_size & 0x7F) | (body_size > 0x7F ? 0x80 : 0));
      body_size >>= 7;
    } while (body_size > 0);
  }
  Writer& byte(unsigned value) {
    packet_ += static_cast<char>(value);
    return *this;
  }
  Writer& number(unsigned value) { return byte(value >> 8).byte(value); }
  Writer& text(std::string_view text) {
    number(static_cast<unsigned>(text.size()));
    return bytes(text);
  }
  Writer& bytes(std::string_view bytes) {
    packet_ += bytes;
    return *this;
  }
  std::string done() { return std::move(packet_); }

 private:
  std::string packet_;
};

unsigned number_at(std::string_view bytes, std::size_t at) {
  return static_cast<unsigned char>(bytes[at]) << 8 | static_cast<unsigned char>(bytes[at + 1]);
}

std::unexpected<std::string> malformed(const Packet& packet) {
  return std::unexpected(fmt::format("malformed {} packet", name(packet.type)));
}

// Brokers end the connection for texts that are too long or too deep or ill-formed, control characters and
// non-characters.
bool is_accepted(std::string_view text) {
  if (text.empty() || text.size() > longest_text || std::ranges::count(text, '/') >= most_levels) return false;
  while (!text.empty()) {
    const auto character = json::decode_utf8(text);
    if (!character) return false;
    const std::uint32_t code = character->code;
    const bool control = code < 0x20 || (code >= 0x7F && code < 0xA0);
    const bool no_character = (code & 0xFFFE) == 0xFFFE || (code >= 0xFDD0 && code <= 0xFDEF);
    if (control || no_character) return false;
    text.remove_prefix(character->length);
  }
  return true;
}

}  // namespace

std::string_view name(PacketType type) {
  static constexpr std::array<std::string_view, 16> names = {
      "reserved",  "CONNECT", "CONNACK",     "PUBLISH",  "PUBACK",  "PUBREC",   "PUBREL",     "PUBCOMP",
      "SUBSCRIBE", "SUBACK",  "UNSUBSCRIBE", "UNSUBACK", "PINGREQ", "PINGRESP", "DISCONNECT", "reserved"};
  return names[static_cast<unsigned>(type) & 15];
}

std::string connect_packet(const MqttConnectOptions& options) {
  const auto& will = options.will;
  std::size_t size = 10 + 2 + options.client_id.size();
  unsigned flags = options.clean_session ? 0x02 : 0;
  if (will) {
    size += 4 + will->topic.size() + will->message.size();
    flags |= 0x04 | static_cast<unsigned>(will->qos) << 3 | (will->retain ? 0x20 : 0);
  }
  Writer writer(PacketType::connect, 0, size);
  writer.text("MQTT").byte(4).byte(flags).number(options.keep_alive).text(options.client_id);
  if (will) writer.text(will->topic).text(will->message);
  return writer.done();
}

std::string publish_packet(std::string_view topic, std::string_view payload, Qos qos, bool retain, PacketId id) {
  const bool numbered = qos != Qos::at_most_once;
  const auto flags = static_cast<std::uint8_t>(static_cast<unsigned>(qos) << 1 | (retain ? 1 : 0));
  Writer writer(PacketType::publish, flags, 2 + topic.size() + payload.size() + (numbered ? 2 : 0));
  writer.text(topic);
  if (numbered) writer.number(id);
  return writer.bytes(payload).done();
}

void mark_as_repeated(std::string& publish_packet) {
  publish_packet[0] = static_cast<char>(publish_packet[0] | repeated_flag);
}

std::string subscribe_packet(PacketId id, const std::vector<TopicFilter>& filters) {
  std::size_t size = 2;
  for (const auto& filter : filters) size += 2 + filter.filter.size() + 1;
  Writer writer(PacketType::subscribe, required_flags(PacketType::subscribe), size);
  writer.number(id);
  for (const auto& filter : filters) writer.text(filter.filter).byte(static_cast<unsigned>(filter.qos));
  return writer.done();
}

std::string unsubscribe_packet(PacketId id, const std::vector<std::string>& filters) {
  std::size_t size = 2;
  for (const auto& filter : filters) size += 2 + filter.size();
  Writer writer(PacketType::unsubscribe, required_flags(PacketType::unsubscribe), size);
  writer.number(id);
  for (const auto& filter : filters) writer.text(filter);
  return writer.done();
}

std::string reply_packet(PacketType type, PacketId id) {
  return Writer(type, required_flags(type), 2).number(id).done();
}

std::expected<void, std::string> check_topic(std::string_view topic) {
  if (!is_accepted(topic) || topic.find_first_of("+#") != topic.npos) return std::unexpected("invalid topic name");
  return {};
}

std::expected<void, std::string> check_filter(std::string_view filter) {
  bool valid = is_accepted(filter);
  // A wildcard fills its level, and "#" is the last one.
  for (std::size_t i = 0; valid && i < filter.size(); ++i) {
    if (filter[i] != '+' && filter[i] != '#') continue;
    const bool opens = i == 0 || filter[i - 1] == '/';
    const bool closes = i + 1 == filter.size() || (filter[i] == '+' && filter[i + 1] == '/');
    valid = opens && closes;
  }
  if (!valid) return std::unexpected("invalid topic filter");
  return {};
}

std::expected<void, std::string> check_size(std::size_t body_size) {
  if (body_size > longest_body) return std::unexpected("packet too large");
  return {};
}

std::span<char> PacketReader::room() {
  constexpr std::size_t step = 16 * 1024;
  if (begin_ == end_) {
    begin_ = end_ = 0;
    if (buffer_.size() > 4 * step) buffer_ = {};  // one large message doesn't keep its memory
  } else if (begin_ > buffer_.size() / 2) {
    std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
    end_ -= begin_;
    begin_ = 0;
  }
  if (buffer_.size() - end_ < step) buffer_.resize(std::max(buffer_.size() * 2, end_ + step));
  return std::span(buffer_).subspan(end_);
}

std::expected<std::optional<Packet>, std::string> PacketReader::next() {
  const auto bytes = std::string_view(buffer_).substr(begin_, end_ - begin_);
  std::size_t body_size = 0, at = 1;
  for (unsigned shift = 0;; shift += 7, ++at) {
    if (at > 4) return std::unexpected("malformed remaining length");
    if (at >= bytes.size()) return std::nullopt;
    const auto byte = static_cast<unsigned char>(bytes[at]);
    body_size |= static_cast<std::size_t>(byte & 0x7F) << shift;
    if (byte < 0x80) break;
  }
  ++at;
  const auto first = static_cast<unsigned char>(bytes[0]);
  const Packet packet{static_cast<PacketType>(first >> 4), static_cast<std::uint8_t>(first & 15),
                      bytes.substr(std::min(at, bytes.size()), body_size)};
  if (packet.type < PacketType::connect || packet.type > PacketType::disconnect) {
    return std::unexpected("unknown packet type");
  }
  if (packet.type != PacketType::publish && packet.flags != required_flags(packet.type)) return malformed(packet);
  if (packet.body.size() < body_size) return std::nullopt;
  begin_ += at + body_size;
  return packet;
}

std::expected<Connack, std::string> read_connack(const Packet& packet) {
  if (packet.body.size() != 2 || (packet.body[0] & ~1) != 0) return malformed(packet);
  return Connack{packet.body[0] == 1, static_cast<std::uint8_t>(packet.body[1])};
}

std::expected<Publish, std::string> read_publish(const Packet& packet) {
  const unsigned qos = packet.flags >> 1 & 3;
  if (qos == 3 || packet.body.size() < 2) return malformed(packet);
  const std::size_t topic_size = number_at(packet.body, 0);
  std::size_t payload_at = 2 + topic_size;
  if (packet.body.size() < payload_at + (qos > 0 ? 2 : 0)) return malformed(packet);
  Publish publish{packet.body.substr(2, topic_size), {}, static_cast<Qos>(qos), 0, (packet.flags & repeated_flag) != 0};
  if (qos > 0) {
    publish.id = static_cast<PacketId>(number_at(packet.body, payload_at));
    if (publish.id == 0) return malformed(packet);
    payload_at += 2;
  }
  publish.payload = packet.body.substr(payload_at);
  return publish;
}

std::expected<Acknowledgement, std::string> read_acknowledgement(const Packet& packet) {
  const bool with_codes = packet.type == PacketType::suback;
  if (packet.body.size() < 2 || (with_codes ? packet.body.size() == 2 : packet.body.size() > 2))
    return malformed(packet);
  return Acknowledgement{static_cast<PacketId>(number_at(packet.body, 0)), packet.body.substr(2)};
}

}  // namespace async_mqtt_client
