// The settings file: where the site's audio files are kept. Blocks; any thread may call it.
#pragma once

#include <expected>
#include <string>
#include <system_error>

#include "trackvault/tk_shared/storage_location.h"

namespace trackvault::storage {

// A missing file is made; one that can't be read counts as undecided and is left as it is.
tk_shared::StorageLocation read_settings_file(const std::string& path);
std::expected<void, std::error_code> write_settings_file(const std::string& path, tk_shared::StorageLocation location);

}  // namespace trackvault::storage
