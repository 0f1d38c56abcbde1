// One line per message on standard output, filtered by target and level. Any thread may log after
// init_logging, which main calls first.
#pragma once

#include <cstdint>
#include <fmt/format.h>
#include <initializer_list>
#include <string_view>

namespace audio_common {

enum class Level : std::uint8_t { off, error, warn, info, debug, trace };

struct Directive {
  std::string_view target;  // a prefix of module paths; empty: every target
  Level level;
};

// The directives hold while the environment has no LOG_FILTER.
void init_logging(std::initializer_list<Directive> defaults);
// In place of init_logging, for a program whose standard output carries its results: records with their target go to
// the journal where standard error is the journal's stream, and to standard error elsewhere. LOG_FILTER doesn't apply.
void init_record_logging(std::string_view syslog_identifier, Level most_verbose);

bool log_enabled(Level level, std::string_view target);
void log_text(Level level, std::string_view target, std::string_view text);

// One critical line, then the end of the process, without unwinding. For broken invariants only:
// nothing that comes from outside may lead here.
[[noreturn]] void fatal(std::string_view text);

namespace log {

template <Level level, class... Args>
void write(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  if (log_enabled(level, target)) log_text(level, target, fmt::format(format, std::forward<Args>(args)...));
}

// The target is the module path of the code that logs: log::warn("async_mqtt_client::connection_monitor", "...").
template <class... Args>
void error(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  write<Level::error>(target, format, std::forward<Args>(args)...);
}
template <class... Args>
void warn(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  write<Level::warn>(target, format, std::forward<Args>(args)...);
}
template <class... Args>
void info(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  write<Level::info>(target, format, std::forward<Args>(args)...);
}
template <class... Args>
void debug(std::string_view target, fmt::format_string<Args...> format, Args&&... args) {
  write<Level::debug>(target, format, std::forward<Args>(args)...);
}

}  // namespace log

}  // namespace audio_common
