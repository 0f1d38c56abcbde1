// UUIDs and their text forms. A plain value; all functions may be called by any thread.
#pragma once

#include <endian.h>

#include <array>
#include <compare>
#include <cstdint>
#include <cstring>
#include <expected>
#include <functional>
#include <string>
#include <string_view>

#include "json/json.h"

namespace audio_common {

struct Uuid {
  std::array<std::uint8_t, 16> bytes{};  // all zero: the nil UUID

  bool operator==(const Uuid&) const = default;
  // The order of the texts. Compared as numbers: maps of thousands of ids do little else.
  std::strong_ordering operator<=>(const Uuid& other) const {
    const auto high = half(0) <=> other.half(0);
    return high != 0 ? high : half(8) <=> other.half(8);
  }

 private:
  std::uint64_t half(std::size_t begin) const {
    std::uint64_t number;
    std::memcpy(&number, &bytes[begin], sizeof number);
    return be64toh(number);
  }
};

// 36 characters, lower case, with hyphens.
std::string text(const Uuid& uuid);

// Reads the hyphenated form, the same in braces or behind "urn:uuid:", and 32 digits, in either case.
struct UuidFault {
  enum class Kind : std::uint8_t { character, simple_length, group_count, group_length } kind;
  std::string character;   // the first one that fits nowhere
  std::size_t index = 0;   // its place or the group's, from 1
  std::size_t length = 0;  // of the text or group, or the number of groups
  std::size_t group = 0;   // from 0

  std::string message() const;     // "invalid length: expected length 32 for simple format, found 3"
  std::string debug_text() const;  // "Error(SimpleLength { len: 3 })"
};
std::expected<Uuid, UuidFault> parse_uuid(std::string_view text);

Uuid random_uuid();                                              // version 4
Uuid named_uuid(const Uuid& name_space, std::string_view name);  // version 5: the same name gives the same UUID

// The same reader with the text that peers see: "UUID parsing failed: ...".
std::expected<Uuid, std::string> read_uuid(std::string_view text);

constexpr auto describe(json::As<Uuid>) {
  return json::text<Uuid>("a UUID string", read_uuid, [](const Uuid& u) { return text(u); });
}

}  // namespace audio_common

template <>
struct std::hash<audio_common::Uuid> {
  std::size_t operator()(const audio_common::Uuid& uuid) const {
    std::uint64_t half[2];
    std::memcpy(half, uuid.bytes.data(), sizeof half);
    return half[0] ^ (half[1] * 0x9E3779B97F4A7C15u);
  }
};
