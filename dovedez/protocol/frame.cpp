#include "dovedez/protocol/frame.h"

#include <algorithm>
#include <array>
#include <fmt/format.h>

namespace dovedez::protocol {

namespace {

constexpr std::size_t longest_crc8_block = 32;
constexpr std::size_t full_group = 0xFF;  // the code of 254 bytes with no zero behind them

template <class Value>
constexpr std::array<Value, 256> crc_table(auto next_bit) {
  std::array<Value, 256> table{};
  for (unsigned byte = 0; byte < table.size(); ++byte) {
    table[byte] = byte;
    for (int bit = 0; bit < 8; ++bit) table[byte] = next_bit(table[byte]);
  }
  return table;
}
constexpr auto crc8_table = crc_table<std::uint8_t>([](unsigned crc) { return (crc << 1) ^ (crc & 0x80 ? 0x49 : 0); });
constexpr auto crc32_table =
    crc_table<std::uint32_t>([](std::uint32_t crc) { return (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0); });

// Appends bytes to the output in COBS groups, scrambled.
class Stuffer {
 public:
  explicit Stuffer(std::string& output) : output_(output) { open_group(); }

  void add(char byte) {
    // Only now: a block that ends with a full group gets no further code.
    if (code() == full_group) next_group();
    if (byte == 0) return next_group();
    output_ += char(byte ^ line_constant);
  }
  void close_group() { output_[group_] = char(code() ^ line_constant); }

 private:
  std::size_t code() const { return output_.size() - group_; }
  void open_group() {
    group_ = output_.size();
    output_ += line_constant;
  }
  void next_group() {
    close_group();
    open_group();
  }

  std::string& output_;
  std::size_t group_ = 0;  // the place of the open group's code
};

// In place, up to the first zero.
bool unstuff(std::string& bytes) {
  const std::size_t end = std::min(bytes.find('\0'), bytes.size());
  std::size_t length = 0;
  for (std::size_t place = 0; place < end;) {
    const std::size_t code = std::uint8_t(bytes[place]);
    if (place + code > end) return false;
    for (std::size_t i = 1; i < code; ++i) bytes[length++] = bytes[place + i];
    place += code;
    if (code != full_group && place < end) bytes[length++] = 0;
  }
  bytes.resize(length);
  return true;
}

}  // namespace

std::string FrameError::text() const {
  if (kind == Kind::IoError) return fmt::format("there was a general io error ({})", io_error.message());
  if (kind == Kind::Protobuf) return "there was a protobuf decode error";
  if (kind == Kind::Cobs) return "received data that could not be decoded using cobs";
  return fmt::format("received invalid crc (expected {0:#0{2}x}, actual {1:#0{2}x})", expected, actual,
                     kind == Kind::Crc8 ? 4 : 10);
}

std::uint8_t crc8(std::string_view bytes) {
  std::uint8_t crc = 0;
  for (const std::uint8_t byte : bytes) crc = crc8_table[crc ^ byte];
  return crc ^ 0xFF;
}

std::uint32_t crc32(std::string_view bytes) {
  std::uint32_t crc = 0xFFFFFFFF;
  for (const std::uint8_t byte : bytes) crc = crc32_table[(crc ^ byte) & 0xFF] ^ (crc >> 8);
  return ~crc;
}

std::uint64_t little_endian(std::string_view bytes) {
  std::uint64_t value = 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) value |= std::uint64_t(std::uint8_t(bytes[i])) << 8 * i;
  return value;
}

void encode_frame(std::string_view payload, std::string& output) {
  const bool is_short = payload.size() < longest_crc8_block;
  const std::uint32_t check_value = is_short ? crc8(payload) : crc32(payload);
  const std::size_t check_size = is_short ? 1 : 4;
  const std::size_t block_size = payload.size() + check_size;
  output.reserve(output.size() + block_size + block_size / (full_group - 1) + 3);

  output += line_constant;
  Stuffer stuffer(output);
  for (const char byte : payload) stuffer.add(byte);
  for (std::size_t i = 0; i < check_size; ++i) stuffer.add(char(check_value >> 8 * i));
  stuffer.close_group();
  output += line_constant;
}

std::optional<std::string> next_frame(std::string& received) {
  // Of several delimiters in a row the last one opens the frame.
  const std::size_t opening = received.find(line_constant);
  if (opening == received.npos) {
    received.clear();
    return std::nullopt;
  }
  const std::size_t body = std::min(received.find_first_not_of(line_constant, opening), received.size());
  const std::size_t closing = received.find(line_constant, body);
  if (closing == received.npos) {
    received.erase(0, received.size() - body > longest_frame ? received.npos : body - 1);
    return std::nullopt;
  }
  std::string frame = received.substr(body, closing + 1 - body);
  received.erase(0, closing + 1);
  return frame;
}

std::expected<std::string, FrameError> decode_frame(std::string frame) {
  using Kind = FrameError::Kind;
  for (char& byte : frame) byte ^= line_constant;
  if (!unstuff(frame) || frame.empty()) return std::unexpected(FrameError{Kind::Cobs});

  const bool is_short = frame.size() <= longest_crc8_block;
  const std::size_t payload_size = frame.size() - (is_short ? 1 : 4);
  const auto actual = std::uint32_t(little_endian(std::string_view(frame).substr(payload_size)));
  frame.resize(payload_size);
  const std::uint32_t expected = is_short ? crc8(frame) : crc32(frame);
  if (expected != actual) return std::unexpected(FrameError{is_short ? Kind::Crc8 : Kind::Crc32, expected, actual});
  return frame;
}

}  // namespace dovedez::protocol
