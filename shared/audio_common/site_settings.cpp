#include "audio_common/site_settings.h"

#include <sys/stat.h>

#include "audio_common/folder_watch.h"
#include "audio_common/logging.h"
#include "base/files.h"

namespace audio_common {

namespace {

constexpr std::size_t largest_settings = 1 << 20;
constexpr std::chrono::seconds pause{1};

}  // namespace

bool SiteSettingsFile::exists() const {
  struct stat status;
  return ::stat(path_.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

std::expected<std::optional<SiteSettings>, std::string> SiteSettingsFile::read() const {
  const auto content = base::read_file(path_, largest_settings);
  if (!content && content.error() == std::errc::no_such_file_or_directory) return std::nullopt;
  if (!content) return std::unexpected(content.error().message());
  auto settings = json::read<SiteSettings>(*content);
  if (!settings) return std::unexpected(settings.error().message());
  return std::move(*settings);
}

Task<SiteSettings> SiteSettingsFile::wait_until_readable() {
  for (;;) {
    auto settings = read();
    if (settings && *settings) co_return std::move(**settings);
    if (!settings && exists()) log::warn(log_target_, "Site settings read error: {}", settings.error());
    co_await clock_.sleep(pause);
  }
}

Task<> SiteSettingsFile::wait_until_deleted() {
  const bool seen_deleted = co_await watch_directory();
  if (seen_deleted) co_return;
  log::warn(log_target_, "Inotify site settings file watch failed. Falling back to polling.");
  while (exists()) co_await clock_.sleep(pause);
}

Task<bool> SiteSettingsFile::watch_directory() {
  const auto slash = path_.rfind('/');
  const std::string name = path_.substr(slash + 1);  // npos + 1 is 0
  const std::string directory = slash == path_.npos ? "." : path_.substr(0, slash + 1);
  const auto executor = co_await asio::this_coro::executor;
  FolderWatch watch(executor, directory, IN_DELETE);
  if (name.empty() || !watch.stands()) co_return false;
  // Until the watch stood, nobody would have noticed.
  while (exists()) {
    const auto seen = co_await watch.next(name);
    if (seen != FolderWatch::Seen::perhaps_event) co_return seen == FolderWatch::Seen::event || !exists();
  }
  co_return true;
}

}  // namespace audio_common
