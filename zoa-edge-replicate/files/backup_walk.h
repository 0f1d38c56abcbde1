// The files of a backup, in the order of its archive. Blocking; any thread.
#pragma once

#include <functional>
#include <string>
#include <sys/stat.h>

#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

// Of a regular file or a directory, which is open as `fd`; false ends the walk. Each level above it holds a descriptor,
// so the walk must end at a path that no archive can hold.
using Visit = std::function<bool(const std::string& path, const struct stat& status, int fd)>;

// Depth first, a directory before its content. Symbolic links inside the listed directories are skipped: a card may
// come from anywhere. False when a visit said so, or after a warning about what can't be read.
bool walk(const Paths& paths, const Visit& visit);

}  // namespace zoa_edge_replicate::files
