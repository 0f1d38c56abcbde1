#include "ivlog.h"

#include <cstdio>
#include <glib.h>
#include <syslog.h>

namespace {

struct Level {
  int priority;
  const char* name;
};

Level level_of(GLogLevelFlags flags) {
  if (flags & (G_LOG_LEVEL_ERROR | G_LOG_LEVEL_CRITICAL)) return {LOG_CRIT, "critical"};
  if (flags & G_LOG_LEVEL_WARNING) return {LOG_WARNING, "warning"};
  if (flags & (G_LOG_LEVEL_MESSAGE | G_LOG_LEVEL_INFO)) return {LOG_INFO, "info"};
  if (flags & G_LOG_LEVEL_DEBUG) return {LOG_DEBUG, "debug"};
  return {LOG_ERR, "error"};  // the levels that programs define
}

template <bool to_syslog>
void write_line(const char* domain, GLogLevelFlags flags, const char* message, void*) {
  const Level level = level_of(flags);
  if (level.priority == LOG_DEBUG && !g_getenv("G_MESSAGES_DEBUG")) return;
  const char* const colon = domain ? ": " : "";
  if (!domain) domain = "";
  if (to_syslog) return ::syslog(level.priority, "%s%s%s", domain, colon, message);
  std::printf("%s: %s%s%s\n", level.name, domain, colon, message);
  std::fflush(stdout);
}

}  // namespace

void iv_log_stdout() { g_log_set_default_handler(write_line<false>, nullptr); }

void iv_log_syslog() {
  ::openlog(nullptr, LOG_PID | LOG_PERROR, LOG_DAEMON);
  g_log_set_default_handler(write_line<true>, nullptr);
}
