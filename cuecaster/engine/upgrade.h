// Brings the stored configuration of an earlier firmware to the current format. Runs alone in the process.
#pragma once

#include <expected>
#include <string>

namespace cuecaster::engine {

// Success also when there is no file. The error is a text for standard error; the cause has been logged by then.
std::expected<void, std::string> upgrade_configuration(const std::string& path);

}  // namespace cuecaster::engine
