// The scheduler's part of the device's server report, for people. Built from files alone; runs alone in the process.
#pragma once

#include <string>

namespace cuecaster::engine {

// What can't be read is said in the report itself.
std::string server_report(const std::string& configuration_file, const std::string& agenda_file);

}  // namespace cuecaster::engine
