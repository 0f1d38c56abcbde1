#include "trackvault/storage/settings.h"

#include "audio_common/logging.h"
#include "base/files.h"

namespace trackvault::storage {

namespace log = audio_common::log;
using tk_shared::Settings;
using tk_shared::StorageLocation;

constexpr std::string_view log_target = "trackvault::trackvault::settings";

StorageLocation read_settings_file(const std::string& path) {
  const auto text = base::read_file(path);
  if (!text && text.error() == std::errc::no_such_file_or_directory) {
    log::info(log_target, "Could not open settings file. Creating a new one.");
    (void)write_settings_file(path, StorageLocation::Undecided);
    return StorageLocation::Undecided;
  }
  if (!text) {
    log::error(log_target, "Couldn't read settings file {}", text.error().message());
    return StorageLocation::Undecided;
  }
  const auto settings = json::read<Settings>(*text);
  if (settings) return settings->storage_location;
  log::error(log_target, "Couldn't read settings file {}", settings.error().message());
  return StorageLocation::Undecided;
}

std::expected<void, std::error_code> write_settings_file(const std::string& path, StorageLocation location) {
  const auto written = base::replace_file(path, json::pretty(Settings{location}));
  if (written)
    log::info(log_target, "Wrote settings file!");
  else
    log::error(log_target, "Failed to write settings file: {}", written.error().message());
  return written;
}

}  // namespace trackvault::storage
