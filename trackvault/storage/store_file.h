// How a file gets its place in the track storage, and how it is copied to another root. Blocks; any thread may call it.
#pragma once

#include <cstdint>
#include <string>
#include <system_error>

#include "trackvault/tk_shared/track.h"

namespace trackvault::storage {

enum class Original : std::uint8_t {
  taken,  // the file is moved, or deleted where the same one is stored already
  kept,   // for whom the file is the only copy until the database that names it is on disk
};

// Afterwards the stored file is on disk, and the track's signature is its name. The same file is stored once: whole
// contents are compared, and a different file with the same signature gets that of all its bytes. A copy leaves
// room for the database's file.
std::error_code store_file(const std::string& root, const std::string& path, tk_shared::Track& track, Original original,
                           const std::string& database);

// On disk when it ends. An existing file is replaced, and nothing incomplete is left after an error.
std::error_code copy_file(const std::string& from, const std::string& to);

}  // namespace trackvault::storage
