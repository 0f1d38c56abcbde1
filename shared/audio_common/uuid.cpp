#include "audio_common/uuid.h"

#include <algorithm>
#include <boost/uuid/name_generator_sha1.hpp>
#include <fmt/format.h>
#include <sys/random.h>

#include "audio_common/logging.h"
#include "base/text.h"

namespace audio_common {

namespace {

constexpr std::string_view prefix = "urn:uuid:";
constexpr std::size_t digits = 32, hyphenated = 36;
constexpr std::size_t group_lengths[] = {8, 4, 4, 4, 12};

constexpr bool is_hyphen_place(std::size_t i) { return i == 8 || i == 13 || i == 18 || i == 23; }

// By character; -1 for what is no digit.
constexpr auto digit_values = [] {
  std::array<std::int8_t, 256> values;
  values.fill(-1);
  for (int i = 0; i < 10; ++i) values['0' + i] = i;
  for (int i = 0; i < 6; ++i) values['a' + i] = values['A' + i] = 10 + i;
  return values;
}();
int digit_value(char c) { return digit_values[static_cast<unsigned char>(c)]; }

// The text of 32 or 36 characters inside the braces or behind the prefix.
std::string_view core(std::string_view text) {
  if (text.size() == hyphenated + 2 && text.front() == '{' && text.back() == '}') return text.substr(1, hyphenated);
  if (text.size() == hyphenated + prefix.size() && text.starts_with(prefix)) return text.substr(prefix.size());
  return text;
}

bool read_digits(std::string_view text, Uuid& uuid) {
  if (text.size() != digits && text.size() != hyphenated) return false;
  const bool hyphens = text.size() == hyphenated;
  std::size_t place = 0;
  int wrong = 0;  // negative as soon as one character is no digit
  for (std::uint8_t& byte : uuid.bytes) {
    if (hyphens && is_hyphen_place(place) && text[place++] != '-') return false;
    const int high = digit_value(text[place]), low = digit_value(text[place + 1]);
    wrong |= high | low;
    byte = high << 4 | low;
    place += 2;
  }
  return wrong >= 0;
}

UuidFault find_fault(std::string_view whole) {
  using Kind = UuidFault::Kind;
  std::string_view text = whole;
  if (text.starts_with(prefix))
    text.remove_prefix(prefix.size());
  else if (text.size() >= 2 && text.front() == '{' && text.back() == '}')
    text = text.substr(1, text.size() - 2);
  const std::size_t offset = text.data() - whole.data();

  for (std::size_t i = 0; i < text.size(); ++i)
    if (text[i] != '-' && digit_value(text[i]) < 0)
      return {.kind = Kind::character,
              .character = std::string(base::first_character(text.substr(i))),
              .index = offset + i + 1};

  const std::size_t groups = std::ranges::count(text, '-') + 1;
  if (groups == 1) return {.kind = Kind::simple_length, .length = whole.size()};
  if (groups != 5) return {.kind = Kind::group_count, .length = groups};
  std::size_t begin = 0;
  for (std::size_t group = 0;; ++group) {
    const std::size_t length = std::min(text.find('-', begin), text.size()) - begin;
    if (length != group_lengths[group] || group == 4)
      return {.kind = Kind::group_length, .index = offset + begin + 1, .length = length, .group = group};
    begin += length + 1;
  }
}

void set_version(Uuid& uuid, int version) {
  uuid.bytes[6] = (uuid.bytes[6] & 0x0F) | version << 4;
  uuid.bytes[8] = (uuid.bytes[8] & 0x3F) | 0x80;
}

}  // namespace

std::string text(const Uuid& uuid) {
  constexpr char hex[] = "0123456789abcdef";
  std::string out(hyphenated, '-');
  std::size_t place = 0;
  for (const std::uint8_t byte : uuid.bytes) {
    if (is_hyphen_place(place)) ++place;
    out[place++] = hex[byte >> 4];
    out[place++] = hex[byte & 15];
  }
  return out;
}

std::expected<Uuid, UuidFault> parse_uuid(std::string_view text) {
  Uuid uuid;
  if (read_digits(core(text), uuid)) return uuid;
  return std::unexpected(find_fault(text));
}

std::expected<Uuid, std::string> read_uuid(std::string_view text) {
  const auto uuid = parse_uuid(text);
  if (!uuid) return std::unexpected("UUID parsing failed: " + uuid.error().message());
  return *uuid;
}

std::string UuidFault::message() const {
  switch (kind) {
    case Kind::character:
      return fmt::format(
          "invalid character: expected an optional prefix of `urn:uuid:` followed by [0-9a-fA-F-], found `{}` at {}",
          character, index);
    case Kind::simple_length:
      return fmt::format("invalid length: expected length 32 for simple format, found {}", length);
    case Kind::group_count:
      return fmt::format("invalid group count: expected 5, found {}", length);
    case Kind::group_length:
      return fmt::format("invalid group length in group {}: expected {}, found {}", group, group_lengths[group],
                         length);
  }
  return {};
}

std::string UuidFault::debug_text() const {
  switch (kind) {
    case Kind::character:
      return fmt::format("Error(Char {{ character: '{}', index: {} }})", character, index);
    case Kind::simple_length:
      return fmt::format("Error(SimpleLength {{ len: {} }})", length);
    case Kind::group_count:
      return fmt::format("Error(GroupCount {{ count: {} }})", length);
    case Kind::group_length:
      return fmt::format("Error(GroupLength {{ group: {}, len: {}, index: {} }})", group, length, index);
  }
  return {};
}

Uuid random_uuid() {
  // Drawn 16 at a time, as many as the system gives without being interrupted: reading a large database asks for
  // tens of thousands.
  thread_local std::array<Uuid, 16> drawn;
  thread_local std::size_t left = 0;
  if (left == 0) {
    if (::getrandom(drawn.data(), sizeof drawn, 0) != ssize_t(sizeof drawn))
      fatal("The system gives no random numbers");
    left = drawn.size();
  }
  Uuid uuid = drawn[--left];
  set_version(uuid, 4);
  return uuid;
}

Uuid named_uuid(const Uuid& name_space, std::string_view name) {
  boost::uuids::uuid space;
  std::ranges::copy(name_space.bytes, space.begin());
  const boost::uuids::uuid named = boost::uuids::name_generator_sha1(space)(name.data(), name.size());
  Uuid uuid;
  std::ranges::copy(named, uuid.bytes.begin());
  return uuid;
}

}  // namespace audio_common
