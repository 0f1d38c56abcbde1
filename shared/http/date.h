// Dates as header fields write them: "Sun, 06 Nov 1994 08:49:37 GMT". Any thread may call these.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace http {

std::string date_text(std::chrono::sys_seconds time);
// Also the two older forms that clients may still send.
std::optional<std::chrono::sys_seconds> parse_date(std::string_view text);

}  // namespace http
