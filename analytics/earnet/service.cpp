#include "analytics/earnet/service.h"

#include <cstdarg>

namespace analytics::earnet {

bool fail(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  vsyslog(LOG_ERR, format, arguments);
  va_end(arguments);
  return false;
}

}  // namespace analytics::earnet
