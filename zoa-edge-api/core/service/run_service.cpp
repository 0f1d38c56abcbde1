#include "zoa-edge-api/core/service/run_service.h"

#include <fcntl.h>
#include <filesystem>
#include <sys/socket.h>

#include "audio_common/logging.h"
#include "audio_common/race.h"
#include "audio_common/sigterm.h"
#include "base/files.h"
#include "zoa-edge-api/core/service/own_files.h"
#include "zoa-edge-api/core/service/service.h"

namespace zoa_edge_api {

namespace {

namespace asio = audio_common::asio;
namespace log = audio_common::log;
using Ended = std::expected<void, std::string>;

constexpr std::string_view log_target = "zoa_dezu_api";
constexpr const char* listening_socket = "/run/zoa-dezu/httpproxy";
// A burst from the center must find room while the loop reads a large site.
constexpr std::size_t most_link_events = 1000;

// Were it not ready, or a connection left waiting, systemd would start the service again at once.
Task<> decline(audio_common::NotifyEnvironment notify, const base::FileDescriptor& listener) {
  notify.watchdog_usec.reset();
  co_await audio_common::watchdog_kicker(std::move(notify));
  if (!listener || ::fcntl(listener.get(), F_SETFL, O_NONBLOCK) != 0) co_return;
  while (base::FileDescriptor(::accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC))) continue;
}

Task<> sigterm(asio::signal_set& signals, std::chrono::seconds and_then = {}) {
  co_await signals.async_wait(asio::use_awaitable);
  log::info(log_target, "Received SIGTERM. Shutting down.");
  co_await audio_common::system_clock().sleep(and_then);
}

void delete_own_files() {
  base::remove_leftovers(own_folder);
  std::error_code failed;
  std::vector<std::filesystem::path> files;
  for (std::filesystem::directory_iterator file(own_folder, failed), end; file != end; file.increment(failed))
    files.push_back(file->path());
  for (const auto& file : files) {
    std::filesystem::remove(file, failed);
    if (failed) log::error(log_target, "Could not delete {}: {}", file.native(), failed.message());
  }
}

// True where the site was destroyed. The databases are closed when it returns.
Task<std::expected<bool, std::string>> serve(Uuid site_id, audio_common::SiteSettingsFile& settings_file,
                                             base::FileDescriptor listener, audio_common::NotifyEnvironment notify) {
  const auto loop = co_await asio::this_coro::executor;
  audio_common::SigtermSet signals(loop, SIGTERM);
  auto db = DbManager::open(loop, database_file);
  if (!db) co_return std::unexpected(fmt::format("Could not open {}: {}", database_file, db.error().text()));
  auto checkpoints = CheckpointStore::open(checkpoint_file);
  if (!checkpoints)
    co_return std::unexpected(fmt::format("Could not open {}: {}", checkpoint_file, checkpoints.error().text()));
  const auto link_events = std::make_shared<postwire::Events>(loop, most_link_events);
  auto link = co_await postwire::PostWireClient::create(link_events);
  if (!link) co_return std::unexpected(link.error());

  Service service(loop, {site_id, **db, *checkpoints, std::move(*link), link_events, audio_common::system_clock()});
  audio_common::Tasks watchdog(loop);
  const Ended started = co_await service.start(std::move(listener));
  bool destroyed = false;
  if (started) {
    watchdog.spawn(audio_common::watchdog_kicker(std::move(notify)));
    const std::size_t end = co_await audio_common::race(settings_file.wait_until_deleted(), sigterm(signals));
    destroyed = end == 0;
  }
  co_await service.stop();
  if (destroyed) {
    log::info(log_target, "The site was destroyed. Cleaning up.");
    co_await audio_common::race(service.clean_up(), sigterm(signals, grace));
  }
  co_await service.last_events();
  co_await watchdog.stop();
  link_events->close();
  if (!started) co_return std::unexpected(started.error());
  co_return destroyed;
}

Task<Ended> live(audio_common::NotifyEnvironment notify, base::FileDescriptor listener) {
  audio_common::SiteSettingsFile file(std::string(audio_common::SiteSettingsFile::default_path), log_target);
  const auto settings = file.read();
  if (!settings) co_return std::unexpected("Could not read the site settings: " + settings.error());
  if (!*settings || !(*settings)->is_leader) {
    log::info(log_target, "{}. Exiting.", *settings ? "This device is not the leader" : "No site has been created");
    co_await decline(std::move(notify), listener);
    co_return Ended();
  }
  if (!listener) co_return std::unexpected(fmt::format("Could not retrieve {} from systemd", listening_socket));

  const auto destroyed = co_await serve((*settings)->site_id, file, std::move(listener), std::move(notify));
  if (!destroyed) co_return passed_on(destroyed);
  if (*destroyed) delete_own_files();
  co_return Ended();
}

}  // namespace

Ended run_service(audio_common::NotifyEnvironment notify) {
  asio::io_context loop(1);
  Ended ended;
  const auto keep = [&](const std::exception_ptr& fault, Ended result) {
    if (fault) std::rethrow_exception(fault);
    ended = std::move(result);
  };
  asio::co_spawn(loop, live(std::move(notify), audio_common::systemd_listener(listening_socket)), keep);
  loop.run();
  audio_common::blocking_pool().join();
  return ended;
}

}  // namespace zoa_edge_api
