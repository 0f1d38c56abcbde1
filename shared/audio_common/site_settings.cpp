#include "audio_common/site_settings.h"

#include <boost/asio/posix/stream_descriptor.hpp>
#include <boost/asio/redirect_error.hpp>
#include <cstring>
#include <sys/inotify.h>
#include <sys/stat.h>

#include "audio_common/logging.h"
#include "base/file_descriptor.h"
#include "base/files.h"

namespace audio_common {

namespace {

constexpr std::size_t largest_settings = 1 << 20;
constexpr std::chrono::seconds pause{1};

std::expected<SiteSettings, std::string> read_settings(const std::string& path) {
  const auto content = base::read_file(path, largest_settings);
  if (!content) return std::unexpected(content.error().message());
  auto settings = json::read<SiteSettings>(*content);
  if (!settings) return std::unexpected(settings.error().message());
  return std::move(*settings);
}

enum class Seen { nothing, deleted, perhaps_deleted, watch_ended };

Seen look_through(std::string_view events, std::string_view name) {
  while (events.size() >= sizeof(inotify_event)) {
    inotify_event event;
    std::memcpy(&event, events.data(), sizeof event);
    const std::string_view event_name = events.substr(sizeof event, event.len);
    events.remove_prefix(std::min(events.size(), sizeof event + event.len));
    if (event.mask & IN_Q_OVERFLOW) return Seen::perhaps_deleted;
    if (event.mask & (IN_IGNORED | IN_UNMOUNT)) return Seen::watch_ended;
    if ((event.mask & IN_DELETE) && event_name.substr(0, event_name.find('\0')) == name) return Seen::deleted;
  }
  return Seen::nothing;
}

}  // namespace

bool SiteSettingsFile::exists() const {
  struct stat status;
  return ::stat(path_.c_str(), &status) == 0 && S_ISREG(status.st_mode);
}

Task<SiteSettings> SiteSettingsFile::wait_until_readable() {
  for (;;) {
    if (exists()) {
      auto settings = read_settings(path_);
      if (settings) co_return std::move(*settings);
      log::warn(log_target_, "Site settings read error: {}", settings.error());
    }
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
  base::FileDescriptor watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (name.empty() || !watch) co_return false;
  if (::inotify_add_watch(watch.get(), directory.c_str(), IN_DELETE | IN_ONLYDIR) < 0) co_return false;
  // Until the watch stood, nobody would have noticed.
  if (!exists()) co_return true;

  const auto executor = co_await asio::this_coro::executor;
  asio::posix::stream_descriptor events(executor, watch.release());
  std::string buffer(4096, '\0');
  for (;;) {
    boost::system::error_code error;
    const std::size_t size =
        co_await events.async_read_some(asio::buffer(buffer), asio::redirect_error(asio::use_awaitable, error));
    if (error == asio::error::operation_aborted) throw boost::system::system_error(error);
    if (error) co_return false;
    const Seen seen = look_through(std::string_view(buffer).substr(0, size), name);
    if (seen == Seen::watch_ended) co_return false;
    if (seen == Seen::deleted || (seen == Seen::perhaps_deleted && !exists())) co_return true;
  }
}

}  // namespace audio_common
