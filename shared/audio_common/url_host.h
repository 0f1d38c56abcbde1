// The hosts of URLs in their standard form, and percent-encoding. Free of state.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "audio_common/url.h"

namespace audio_common {

// For http and its like: a domain in its ASCII form, an IPv4 address, or an IPv6 address in brackets.
std::expected<std::string, UrlFault> parse_special_host(std::string_view text);
// For all other schemes a host is whatever the scheme makes of it.
std::expected<std::string, UrlFault> parse_other_host(std::string_view text);

// Escapes control characters, everything that is no ASCII, and these.
std::string percent_encode(std::string_view text, std::string_view characters);

}  // namespace audio_common
