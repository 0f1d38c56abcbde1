// Where the accessory's application firmware comes from.
#pragma once

#include <optional>
#include <string>

namespace dovedez::utils {

// The content of the named file, or else of the one that the device ships with. One that can't be read is a stop.
std::string firmware_path_or_default(const std::optional<std::string>& path);

}  // namespace dovedez::utils
