// Log lines through GLib's logging, from any thread. Each program and plug-in has a prefix and a domain of its own,
// both empty at first.
#pragma once

#include <fmt/core.h>
#include <glib.h>
#include <string>

namespace glib_support {

// The device's level for hard errors: GLib's own ends the process.
inline constexpr auto level_error = GLogLevelFlags(1 << G_LOG_LEVEL_USER_SHIFT);

void set_log_prefix(std::string prefix);  // stands before every message as it is
void set_log_domain(const char* domain);  // a literal

void log_line(GLogLevelFlags level, fmt::string_view format, fmt::format_args arguments);

// A broken invariant.
template <class... T>
[[noreturn]] void log_fatal(fmt::format_string<T...> format, T&&... values) {
  log_line(G_LOG_LEVEL_ERROR, format, fmt::make_format_args(values...));
  g_abort();
}
template <class... T>
void log_error(fmt::format_string<T...> format, T&&... values) {
  log_line(level_error, format, fmt::make_format_args(values...));
}
template <class... T>
void log_warning(fmt::format_string<T...> format, T&&... values) {
  log_line(G_LOG_LEVEL_WARNING, format, fmt::make_format_args(values...));
}
template <class... T>
void log_info(fmt::format_string<T...> format, T&&... values) {
  log_line(G_LOG_LEVEL_INFO, format, fmt::make_format_args(values...));
}

}  // namespace glib_support
