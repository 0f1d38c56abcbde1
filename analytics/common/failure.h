// An error line in the system's log, and the result that goes with it: `return fail(...)`. Any thread may.
#pragma once

#include <cstdarg>
#include <syslog.h>

namespace analytics {

// False.
[[gnu::format(printf, 1, 2)]] inline bool fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
  return false;
}

// -1, for the functions of a C interface.
[[gnu::format(printf, 1, 2)]] inline int refuse(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
  return -1;
}

}  // namespace analytics
