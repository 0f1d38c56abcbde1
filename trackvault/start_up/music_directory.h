// Where the user of a desktop keeps music: the storage of a store that is tried out there. For main.
#pragma once

#include <optional>
#include <string>

namespace trackvault::start_up {

std::optional<std::string> music_directory();

}  // namespace trackvault::start_up
