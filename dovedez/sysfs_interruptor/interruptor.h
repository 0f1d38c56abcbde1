// The accessory's interrupt line, a GPIO that the system has exported: every edge makes the client poll at once.
#pragma once

#include <filesystem>

#include "dovedez/client/handle.h"

namespace dovedez::sysfs_interruptor {

// The number of the link "gpio<number>" that leads to the line. Blocks; a directory that can't be read is a stop.
std::optional<std::uint64_t> find_gpio(const std::filesystem::path& directory);

// Ends once the watcher runs. A line that isn't there is a stop.
Task<> start_watcher(Runtime& runtime, client::ClientHandle client);

}  // namespace dovedez::sysfs_interruptor
