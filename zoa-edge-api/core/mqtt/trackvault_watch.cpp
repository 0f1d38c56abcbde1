#include "zoa-edge-api/core/mqtt/trackvault_watch.h"

#include "audio_common/folder_watch.h"
#include "audio_common/logging.h"
#include "base/files.h"
#include "json/json.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_dezu_api::mqtt::trackvault_watch";
constexpr std::string_view file_name = "db.json";

struct StoreFlags {
  bool allow_api_calls = false;
};
constexpr auto describe(json::As<StoreFlags>) {
  return json::record("FullDB", json::open,
                      json::member("allowApiCallsOverExternalMqtt", &StoreFlags::allow_api_calls));
}

bool are_api_calls_allowed(const std::string& path) {
  const auto file = base::MappedFile::open(path);
  if (!file) {
    if (file.error() != std::errc::no_such_file_or_directory)
      log::warn(log_target, "Could not read {}: {}", path, file.error().message());
    return false;
  }
  const auto flags = json::read<StoreFlags>(file->text());
  if (!flags) log::warn(log_target, "Could not read {}: {}", path, flags.error().message());
  return flags && flags->allow_api_calls;
}

}  // namespace

Task<> read_trackvault_db(MqttRouter& router, std::string folder) {
  const std::string path = fmt::format("{}/{}", folder, file_name);
  const auto read = [&] { return are_api_calls_allowed(path); };
  const bool allowed = co_await audio_common::blocking(read);
  router.allow_api_calls(allowed);
}

Task<> watch_trackvault_db(MqttRouter& router, std::string folder, audio_common::Clock& clock) {
  const auto executor = co_await audio_common::asio::this_coro::executor;
  // The folder may not be there yet, and a restore may put another in its place.
  for (;;) {
    audio_common::FolderWatch watch(executor, folder, IN_CLOSE_WRITE | IN_MOVE | IN_CREATE | IN_DELETE | IN_MOVE_SELF);
    for (;;) {
      co_await read_trackvault_db(router, folder);
      const auto seen = co_await watch.next(file_name);
      if (seen == audio_common::FolderWatch::Seen::watch_ended) break;
    }
    co_await clock.sleep(std::chrono::seconds(1));
  }
}

}  // namespace zoa_edge_api
