#include "zoa-edge-replicate/files/file_system.h"

#include <cstdio>
#include <fcntl.h>
#include <set>
#include <sys/stat.h>
#include <unistd.h>

#include "base/file_descriptor.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;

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
    const base::FileDescriptor folder(::open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (!folder || ::fstat(folder.get(), &status) != 0 || !flushed.insert(status.st_dev).second) continue;
    if (::syncfs(folder.get()) == 0) continue;
    log_error("Could not flush {}: {}", path, errno_text());
    succeeded = false;
  }
  return succeeded;
}

}  // namespace zoa_edge_replicate::files
