// Puts files and directories where the permission table allows them, with its group and mode. Paths are canonical and
// allowed by the record that comes with them; below the record's own path no symbolic link is followed. Blocking.
#pragma once

#include <archive.h>
#include <archive_entry.h>
#include <expected>
#include <functional>
#include <string>

#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

struct PlacementFailure {
  enum class Kind {
    Reading,      // of the archive
    Writing,      // of the file or directory
    Permissions,  // its group or mode; logged already
    Cancelled,
  };
  Kind kind;
  std::string text;
};
using Placed = std::expected<void, PlacementFailure>;

// Not its parents. What is there already is left as it is.
Placed make_directory(const std::string& path, const AllowedPath& record);

struct Extraction {
  bool keeps_times = false;
  std::function<bool()> is_cancelled = [] { return false; };
};

// The data of the reader's present entry. The file takes its place only when it is whole.
Placed extract_file(archive* reader, archive_entry* entry, const std::string& path, const AllowedPath& record,
                    const Extraction& how);

// A directory of that name would keep every file from being extracted beside it.
bool has_name_of_unfinished_file(const std::string& path);

// What a power cut left of an extraction beside this file.
void remove_unfinished_file_beside(const std::string& path);

}  // namespace zoa_edge_replicate::files
