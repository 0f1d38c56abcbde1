#include "zoa-edge-replicate/files/original_files.h"

#include <cstdio>
#include <fmt/format.h>

#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::files {

using namespace glib_support;

namespace {

struct Original {
  const char* live;
  const char* aside;
  // What the messages call it.
  std::string_view name, as_leftover, when_moved;
};

constexpr Original originals[] = {
    {site_settings_path, "/etc/vereviz/zuzov-idiz/original_settings.json", "original settings file",
     "old original settings file", "original site settings file"},
    {data_store_path, "/etc/vereviz/zuzov-idiz/original_data_store.json", "original data store file",
     "original data store file", "original data store file"},
};

}  // namespace

std::expected<void, std::string> set_original_files_aside() {
  for (const Original& file : originals) {
    if (!remove_file_if_exists(file.aside)) log_warning("Failed to delete {} before restore.", file.as_leftover);
    if (std::rename(file.live, file.aside) == 0 || errno == ENOENT) continue;
    log_error("Could not move {}: {}", file.when_moved, errno_text());
    return std::unexpected(fmt::format("Could not move {}.", file.when_moved));
  }
  return {};
}

void remove_original_files(std::string_view occasion) {
  for (const Original& file : originals) {
    if (!remove_file_if_exists(file.aside)) log_warning("Failed to delete {} {}.", file.name, occasion);
  }
}

}  // namespace zoa_edge_replicate::files
