#include "analytics/common/assertion.h"

#include <cstdio>
#include <syslog.h>

namespace analytics {

namespace {
constexpr char line_format[] = "'%s' failed at %s:%u %s()\n";
}

void print_failed(const char* check, const char* function, std::source_location where) {
  std::fprintf(stderr, line_format, check, where.file_name(), where.line(), function);
}

void log_failed(const char* check, const char* function, std::source_location where) {
  syslog(LOG_ERR, line_format, check, where.file_name(), where.line(), function);
}

}  // namespace analytics
