// The last hundred changes of the sources' states, newest first, in a file.
#pragma once

#include <ctime>

#include "castwarden/model/source.h"

namespace castwarden {

// `source` still has its old state.
std::string audit_log_entry(const SourceConfig& source, std::size_t count, SourceState new_state, std::time_t when);

// A file that is missing or broken costs the entry and a log line.
void audit_log_append(const std::string& path, const std::string& entry);

}  // namespace castwarden
