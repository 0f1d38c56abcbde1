#include "dovedez/zeva/conf.h"

#include <cerrno>
#include <unistd.h>

#include "audio_common/folder_watch.h"
#include "base/files.h"
#include "json/json.h"

namespace dovedez::zeva {

constexpr auto describe(json::As<ControlMode>) {
  return json::names("ControlMode", "on", "off", "prod_test", "loopback");
}
constexpr auto describe(json::As<ZevaSystemConf>) {
  return json::record("ZevaSystemConf", json::open, json::member("mode", &ZevaSystemConf::mode));
}
constexpr auto describe(json::As<DeviceLock>) {
  return json::record("DeviceLock", json::open, json::member("enabled", &DeviceLock::enabled),
                      json::member("timeout_secs", &DeviceLock::timeout_secs));
}
constexpr auto describe(json::As<ZevaUserConf>) {
  return json::record("ZevaUserConf", json::open, json::member("device_lock", &ZevaUserConf::device_lock));
}

namespace {

using audio_common::FolderWatch;

constexpr std::string_view log_target = "dovedez::zeva";
constexpr const char* system_file = "/etc/dovedez/system/conf.json";
constexpr const char* user_directory = "/etc/dovedez/user";
constexpr const char* user_file = "/etc/dovedez/user/conf.json";
constexpr std::size_t largest_conf = 1 << 20;

template <class Conf, class Setting>
std::optional<Setting> read(const char* path, Setting Conf::*setting) {
  const auto text = base::read_file(path, largest_conf);
  if (!text) {
    log::error(log_target, "Could not read {}: {}", path, text.error().message());
    return std::nullopt;
  }
  const auto conf = json::read<Conf>(*text);
  if (conf) return (*conf).*setting;
  log::error(log_target, "Could not parse {}: {}", path, conf.error().message());
  return std::nullopt;
}

Task<bool> write(const char* path, std::string text) {
  const auto replace = [&] { return base::replace_file(path, text); };
  const auto written = co_await audio_common::blocking(replace);
  if (!written) log::error(log_target, "Could not write {}: {}", path, written.error().message());
  co_return written.has_value();
}

Task<> follow(FolderWatch watch, Channel<DeviceLock>& changes) {
  const FolderWatch::Listener other_file = [](std::string_view name) {
    log::error(log_target, "Some other path! {}", name);
  };
  for (;;) {
    const auto seen = co_await watch.next("conf.json", other_file);
    if (seen == FolderWatch::Seen::watch_ended) break;
    if (const auto lock = ZevaUserConf::load()) co_await changes.send(*lock);
  }
  log::error(log_target, "The watch of {} has ended", user_directory);
}

}  // namespace

std::optional<ControlMode> ZevaSystemConf::load() {
  if (::access(system_file, F_OK) != 0 && errno == ENOENT) return std::nullopt;  // a new device has none
  return read(system_file, &ZevaSystemConf::mode);
}

Task<bool> ZevaSystemConf::store(ControlMode mode) { return write(system_file, json::pretty(ZevaSystemConf{mode})); }

std::optional<DeviceLock> ZevaUserConf::load() { return read(user_file, &ZevaUserConf::device_lock); }
Task<bool> ZevaUserConf::store(DeviceLock lock) { return write(user_file, json::pretty(ZevaUserConf{lock})); }

Channel<DeviceLock>& watch_user_conf(Runtime& runtime) {
  FolderWatch watch(runtime.executor(), user_directory, IN_MOVED_TO);
  if (!watch.stands())
    stop(watch.failure().has_instance ? "Failed to add directory watch" : "Error while initializing inotify instance",
         watch.failure().error.message());
  auto& changes = runtime.make<Channel<DeviceLock>>(runtime.executor(), 8);
  runtime.spawn(follow(std::move(watch), changes));
  return changes;
}

}  // namespace dovedez::zeva
