// Frames on the serial line: a payload and its check value, stuffed with COBS and scrambled, between two delimiters.
// Free of state.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

namespace dovedez::protocol {

// XORed into every byte, and so the delimiter. It must be the one that the accessory's firmware has.
inline constexpr char line_constant = 0x7E;

// A frame that is still open beyond this is a stuck line, and dropped.
inline constexpr std::size_t longest_frame = 64 << 10;

struct FrameError {
  enum class Kind : std::uint8_t { IoError, Protobuf, Crc8, Crc32, Cobs } kind;
  std::uint32_t expected = 0, actual = 0;  // the check value as computed, and as it arrived
  std::error_code io_error;

  bool is_broken_frame() const { return kind != Kind::IoError && kind != Kind::Protobuf; }  // worth another attempt
  std::string text() const;
};

std::uint8_t crc8(std::string_view bytes);    // CRC-8/GSM-B
std::uint32_t crc32(std::string_view bytes);  // CRC-32/ISO-HDLC

// Of up to eight bytes, the least significant first.
std::uint64_t little_endian(std::string_view bytes);

void encode_frame(std::string_view payload, std::string& output);  // appends

// Takes the next frame, and the noise before it, from the front of the buffer.
std::optional<std::string> next_frame(std::string& received);

// The payload. The closing delimiter may be there or not.
std::expected<std::string, FrameError> decode_frame(std::string frame);

}  // namespace dovedez::protocol
