// libarchive's handles.
#pragma once

#include <archive.h>
#include <archive_entry.h>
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

}  // namespace zoa_edge_replicate::files
