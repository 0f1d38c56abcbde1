// libarchive's handles, and what a backup's format can hold.
#pragma once

#include <archive.h>
#include <archive_entry.h>
#include <cstdint>
#include <string>

#include "base/owned.h"

namespace zoa_edge_replicate::files {

using ArchiveReader = base::Owned<archive, archive_read_free>;
using ArchiveWriter = base::Owned<archive, archive_write_free>;
using ArchiveEntry = base::Owned<archive_entry, archive_entry_free>;

inline constexpr int archive_block_size = 10240;

inline std::string error_text(archive* archive) {
  const char* const text = archive_error_string(archive);
  return text ? text : "unknown error";
}

// A backup fails at any other file or folder, so a restore must bring none.
bool fits_ustar(std::string path, bool is_directory, std::uint64_t size);

}  // namespace zoa_edge_replicate::files
