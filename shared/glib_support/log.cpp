#include "glib_support/log.h"

#include <atomic>
#include <mutex>

namespace glib_support {

namespace {

std::mutex prefix_mutex;
std::string log_prefix;
std::atomic<const char*> log_domain;

}  // namespace

void set_log_prefix(std::string prefix) {
  const std::lock_guard lock(prefix_mutex);
  log_prefix = std::move(prefix);
}

void set_log_domain(const char* domain) { log_domain = domain; }

void log_line(GLogLevelFlags level, fmt::string_view format, fmt::format_args arguments) {
  std::string line = fmt::vformat(format, arguments);
  {
    const std::lock_guard lock(prefix_mutex);
    line.insert(0, log_prefix);
  }
  g_log(log_domain, level, "%s", line.c_str());
}

}  // namespace glib_support
