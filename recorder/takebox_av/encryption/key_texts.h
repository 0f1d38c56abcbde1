// Content keys and key ids as the command line gives them. Free of state.
#pragma once

#include <expected>
#include <span>
#include <string_view>

#include "recorder/takebox_av/encryption/sample_cipher.h"

namespace recorder {

bool is_hex(std::string_view text);                                   // pairs of digits; also none
void decode_hex(std::string_view text, std::span<std::uint8_t> out);  // a valid text, twice as long as `out`

bool is_uuid(const char* text);
Key decode_uuid(const char* text);  // a valid text

// The first fault of a fixed key and its id, as a line for the log.
std::expected<void, std::string> check_fixed_key(const char* key_hex, const char* key_id);

bool fill_with_random_bytes(std::span<std::uint8_t> bytes);  // a failure is logged

}  // namespace recorder
