// The line that tells of a failed check: "'<check>' failed at <file>:<line> <function>()". Any thread may.
#pragma once

#include <source_location>

namespace analytics {

void print_failed(const char* check, const char* function, std::source_location = std::source_location::current());
void log_failed(const char* check, const char* function, std::source_location = std::source_location::current());

// For invariants: prints the line and aborts.
inline void require(bool holds, const char* check, const char* function,
                    std::source_location where = std::source_location::current()) {
  if (holds) [[likely]]
    return;
  print_failed(check, function, where);
  __builtin_abort();
}

}  // namespace analytics
