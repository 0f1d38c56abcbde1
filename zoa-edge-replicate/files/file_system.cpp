#include "zoa-edge-replicate/files/file_system.h"

#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <filesystem>
#include <set>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

#include "base/file_descriptor.h"
#include "base/owned.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;
using base::FileDescriptor;

namespace {

using Names = std::vector<std::string>;

// None where it can't be read: then the folder can't be removed either.
Names names_in(const FileDescriptor& folder) {
  Names names;
  FileDescriptor opened(::openat(folder.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  const base::Owned<DIR, closedir> listing(::fdopendir(opened.get()));
  if (listing) opened.release();
  while (const dirent* const entry = listing ? ::readdir(listing.get()) : nullptr) {
    const std::string_view name = entry->d_name;
    if (name != "." && name != "..") names.emplace_back(name);
  }
  return names;
}

}  // namespace

std::string without_final_slash(std::string_view path) {
  if (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return std::string(path);
}

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

bool remove_file_if_exists(const std::string& path) {
  if (std::remove(path.c_str()) == 0 || errno == ENOENT) return true;
  log_warning("Could not delete file {} due to {}", path, errno_text());
  return false;
}

bool remove_tree(const std::string& path) {
  if (!exists(path)) return true;
  constexpr int flags = O_PATH | O_DIRECTORY | O_CLOEXEC;
  const std::filesystem::path top = without_final_slash(path);
  FileDescriptor folder(::open(top.parent_path().c_str(), flags));
  // What each folder on the way down still holds; the way leads through the last name of each.
  std::vector<Names> left{Names{top.filename()}};
  const auto remove_last = [&](int kind) {
    if (::unlinkat(folder.get(), left.back().back().c_str(), kind) != 0 && errno != ENOENT) return false;
    left.back().pop_back();
    return true;
  };
  while (true) {
    if (left.back().empty()) {  // back up, to remove the folder itself
      left.pop_back();
      if (left.empty()) return true;
      folder = FileDescriptor(::openat(folder.get(), "..", flags));
      if (!remove_last(AT_REMOVEDIR)) break;
    } else if (!remove_last(0)) {
      if (errno != EISDIR) break;
      folder = FileDescriptor(::openat(folder.get(), left.back().back().c_str(), flags | O_NOFOLLOW));
      left.push_back(names_in(folder));
    }
  }
  log_warning("Removing {} failed", path);
  return false;
}

jansson_support::Json read_json_file(const std::string& path) {
  auto document = jansson_support::parse_file(path);
  if (document) return std::move(*document);
  // The reader's text quotes what stands near the fault, and the site settings hold a key.
  const std::string_view text = document.error().text;
  log_error("Read failed for {}: {}", path, text.substr(0, text.find(" near ")));
  return nullptr;
}

bool flush() {
  constexpr const char* folders[] = {"/etc/vereviz/zoa-edge-replicate", "/etc/vereviz/zuzov-idiz",
                                     "/etc/vereviz/trackvault",         "/etc/vereviz/cuecaster",
                                     "/etc/vereviz/zoa-edge-api",       card_areas_path};
  std::set<dev_t> flushed;
  bool succeeded = true;
  for (const char* path : folders) {
    const FileDescriptor folder(::open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (!folder || ::fstat(folder.get(), &status) != 0 || !flushed.insert(status.st_dev).second) continue;
    if (::syncfs(folder.get()) == 0) continue;
    log_error("Could not flush {}: {}", path, errno_text());
    succeeded = false;
  }
  return succeeded;
}

}  // namespace zoa_edge_replicate::files
