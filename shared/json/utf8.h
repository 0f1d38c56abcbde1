// Texts that come from outside need not be UTF-8. Free of state.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace json {

struct Character {
  std::uint32_t code;
  std::size_t length;  // bytes
};
// The text's first character; empty where it doesn't begin with one.
std::optional<Character> decode_utf8(std::string_view text);

bool is_utf8(std::string_view text);

// The text with U+FFFD in the place of every byte that is no UTF-8.
std::string valid_utf8(std::string_view text);

}  // namespace json
