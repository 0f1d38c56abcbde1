#include "recorder/takebox_av/encryption/key_texts.h"

#include <algorithm>
#include <cstring>
#include <fmt/core.h>
#include <glib.h>
#include <openssl/err.h>
#include <openssl/rand.h>

#include "recorder/takebox_av/common/option_texts.h"

namespace recorder {

bool is_hex(std::string_view text) {
  return text.size() % 2 == 0 && std::ranges::all_of(text, [](char digit) { return g_ascii_isxdigit(digit); });
}

void decode_hex(std::string_view text, std::span<std::uint8_t> out) {
  g_assert(is_hex(text) && text.size() == 2 * out.size());
  for (std::size_t i = 0; i < out.size(); ++i) {
    out[i] = g_ascii_xdigit_value(text[2 * i]) << 4 | g_ascii_xdigit_value(text[2 * i + 1]);
  }
}

bool is_uuid(const char* text) { return g_uuid_string_is_valid(text); }

Key decode_uuid(const char* text) {
  g_assert(is_uuid(text));
  Key bytes;
  decode_hex(without_characters(text, "-"), bytes);
  return bytes;
}

std::expected<void, std::string> check_fixed_key(const char* key_hex, const char* key_id) {
  if (!is_hex(key_hex)) return std::unexpected("The fixed encryption key is not a valid hex string");
  if (std::strlen(key_hex) != 2 * sizeof(Key)) {
    return std::unexpected(fmt::format("The fixed encryption key must be {} bytes long", sizeof(Key)));
  }
  if (!is_uuid(key_id)) {
    return std::unexpected(fmt::format("The fixed encryption key id {} is not a valid RFC UUID", key_id));
  }
  return {};
}

bool fill_with_random_bytes(std::span<std::uint8_t> bytes) {
  if (RAND_priv_bytes_ex(nullptr, bytes.data(), bytes.size(), 0) == 1) return true;
  char reason[512];
  ERR_error_string_n(ERR_get_error(), reason, sizeof reason);
  g_warning("Failed to generate random bytes, error: %s", reason);
  return false;
}

}  // namespace recorder
