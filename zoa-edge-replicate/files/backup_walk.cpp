#include "zoa-edge-replicate/files/backup_walk.h"

#include <algorithm>
#include <dirent.h>
#include <fcntl.h>

#include "base/file_descriptor.h"
#include "base/owned.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;
using base::FileDescriptor;

namespace {

bool walk_entry(int parent, const char* name, const std::string& path, const Visit& visit);

bool walk_content(FileDescriptor folder, const std::string& path, const Visit& visit) {
  const base::Owned<DIR, closedir> listing(::fdopendir(folder.get()));
  if (listing) folder.release();
  while (listing) {
    errno = 0;
    const dirent* const entry = ::readdir(listing.get());
    if (!entry && errno == 0) return true;
    if (!entry) break;
    const std::string name = entry->d_name;
    if (name == "." || name == "..") continue;
    if (!walk_entry(::dirfd(listing.get()), name.c_str(), path + '/' + name, visit)) return false;
  }
  log_warning("Could not open directory {}: {}", path, errno_text());
  return false;
}

bool walk_entry(int parent, const char* name, const std::string& path, const Visit& visit) {
  const bool is_listed = parent == AT_FDCWD;
  struct stat status;
  if (::fstatat(parent, name, &status, is_listed ? 0 : AT_SYMLINK_NOFOLLOW) != 0) {
    log_warning("Could not access file: {}", path);
    return false;
  }
  if (S_ISLNK(status.st_mode)) return true;
  const bool is_directory = S_ISDIR(status.st_mode);
  if (!is_directory && !S_ISREG(status.st_mode)) {
    log_warning("Could not determine type of {}", path);
    return false;
  }
  FileDescriptor opened(::openat(parent, name, O_RDONLY | O_CLOEXEC | (is_listed ? 0 : O_NOFOLLOW)));
  if (!opened) {
    log_warning("Could not {} {}: {}", is_directory ? "open directory" : "read file", path, errno_text());
    return false;
  }
  if (::fstat(opened.get(), &status) != 0) {
    log_warning("Could not stat {} {}: errno {}", is_directory ? "directory" : "file", path, errno);
    return false;
  }
  return visit(path, status, opened.get()) && (!is_directory || walk_content(std::move(opened), path, visit));
}

}  // namespace

bool walk(const Paths& paths, const Visit& visit) {
  return std::ranges::all_of(paths, [&](const std::string& listed) {
    const std::string path = without_final_slash(listed);
    return walk_entry(AT_FDCWD, path.c_str(), path, visit);
  });
}

}  // namespace zoa_edge_replicate::files
