#include "dovedez/client/firmware_image.h"

#include <fmt/format.h>

#include "json/utf8.h"

namespace dovedez::client::loader {

namespace {

constexpr std::string_view magic = "\x3C\x06\x39\xE9\x3B\xA1\x4A\xF2\xB3\xA2\xFE\x26\x89\x5B\x84\xB7";
constexpr std::size_t header_size = 68;

std::optional<std::string> text_in(std::string_view field) {
  const std::string_view text = field.substr(0, field.find('\0'));
  if (text.size() == field.size() || !json::is_utf8(text)) return std::nullopt;
  return std::string(text);
}

std::uint32_t word_at(std::string_view bytes, std::size_t offset) {
  return std::uint32_t(protocol::little_endian(bytes.substr(offset, 4)));
}

}  // namespace

Result<FirmwareHeader> parse_firmware_header(std::string_view image) {
  const auto invalid = failure(Other{"no valid firmware header found in firmware binary"});
  const std::size_t place = image.find(magic);
  if (place == image.npos || image.size() - place < header_size) return invalid;
  const std::string_view header = image.substr(place, header_size);
  const auto version = text_in(header.substr(16, 32)), hwid = text_in(header.substr(48, 8));
  const std::uint32_t start_address = word_at(header, 56);
  const std::uint32_t crc_offset = word_at(header, 64) - start_address;
  if (!version || !hwid || crc_offset > image.size() - 4) return invalid;
  return FirmwareHeader{*version, *hwid, start_address, word_at(image, crc_offset)};
}

Result<FirmwareHeader> check_image(std::string_view image) {
  auto header = parse_firmware_header(image);
  if (header && image.size() % 4 != 0)
    return failure(
        Other{fmt::format("Can't handle firmwares that does not end on 32-bits. Rest: {}", image.size() % 8)});
  return header;
}

}  // namespace dovedez::client::loader
