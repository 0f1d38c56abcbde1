// Old files go, also those of other processes of the same program and temporary ones that were left behind.
#include <cerrno>
#include <charconv>
#include <dirent.h>
#include <optional>
#include <string_view>
#include <unistd.h>

#include "analytics/metrics/state.h"
#include "base/owned.h"

namespace {

// "<prefix>_<seconds>_<unique>.json[.tmp]"
std::optional<uint64_t> time_of_writing(std::string_view name) {
  if (!name.ends_with(".json") && !name.ends_with(".json.tmp")) return {};
  const size_t first = name.find('_'), last = name.rfind('_');
  if (first == last) return {};
  uint64_t seconds = 0;
  if (std::from_chars(&name[first + 1], &name[last], seconds).ec != std::errc()) return {};
  return seconds;
}

}  // namespace

void scan_appdir(uint64_t cutoff) {
  using analytics::metrics::log_error;
  if (!app_out_dir_path) return;
  const base::Owned<DIR, closedir> directory(opendir(app_out_dir_path));
  if (!directory) return log_error("failed to open output dir in read mode", errno);
  while (const dirent* entry = readdir(directory.get())) {
    const auto written = time_of_writing(entry->d_name);
    if (written && *written < cutoff && unlinkat(dirfd(directory.get()), entry->d_name, 0) != 0)
      log_error("unlink of expired data file failed", errno);
  }
}
