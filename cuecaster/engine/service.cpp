#include "cuecaster/engine/service.h"

#include <boost/asio/redirect_error.hpp>
#include <cstdlib>
#include <filesystem>
#include <unistd.h>

#include "audio_common/local_time.h"
#include "audio_common/logging.h"
#include "audio_common/sigterm.h"
#include "audio_common/site_settings.h"
#include "base/files.h"
#include "cuecaster/engine/external_broker.h"
#include "cuecaster/engine/local_broker.h"
#include "cuecaster/engine/ticker.h"
#include "cuecaster/engine/web_server.h"

namespace cuecaster::engine {

namespace asio = audio_common::asio;
namespace log = audio_common::log;

namespace {

constexpr std::string_view log_target = "cuecaster";
constexpr const char* broker_socket = "/run/sitewright/mosquitto/local/broker.sock";
constexpr std::size_t most_external_events = 100;

std::expected<std::shared_ptr<const model::SchedulerConfigFile>, std::string> load(const std::string& path) {
  const auto text = base::read_file(path);
  if (!text && text.error() == std::errc::no_such_file_or_directory) {
    return std::make_shared<const model::SchedulerConfigFile>();
  }
  if (!text) return std::unexpected(text.error().message());
  auto file = json::read<model::SchedulerConfigFile>(*text);
  if (!file) return std::unexpected(file.error().message());
  return std::make_shared<const model::SchedulerConfigFile>(std::move(*file));
}

// The lock keeps a save under way from bringing the file back.
Task<> remove_configuration_and_exit(CuecasterContext& context) {
  const auto guard = co_await context.mutex.lock();
  ::unlink(context.configuration_file.c_str());
  base::remove_leftovers(std::filesystem::path(context.configuration_file).parent_path());
  std::_Exit(0);
}

Task<> supervise_site(CuecasterContext& context, std::string settings_path, std::uint16_t id_suffix) {
  audio_common::SiteSettingsFile file(std::move(settings_path), log_target, context.clock);
  log::info(log_target, "Awaiting successful read of site settings...");
  const audio_common::SiteSettings settings = co_await file.wait_until_readable();
  if (!settings.is_leader) {
    log::warn(log_target,
              "Ignoring site settings update. Device is not leader. Configuration will be deleted and shutdown "
              "initiated.");
    co_await remove_configuration_and_exit(context);
  }
  {
    const auto guard = co_await context.mutex.lock();
    context.site_id = text(settings.site_id);
    publish_configuration(context);
    subscribe_external_api(context);
  }
  log::info(log_target, "Received site settings. Starting MQTT.");
  const auto executor = co_await asio::this_coro::executor;
  LocalBroker broker(executor, context, id_suffix, async_mqtt_client::unix_connector(broker_socket));
  audio_common::Tasks exchange(executor);
  exchange.spawn(broker.run());
  std::exception_ptr cancelled;
  try {
    log::info(log_target, "Ready to react if site is destroyed...");
    co_await file.wait_until_deleted();
    log::info(log_target, "Site destroyed. Removing configuration and shutting down.");
    co_await remove_configuration_and_exit(context);
  } catch (const boost::system::system_error&) {
    cancelled = std::current_exception();
  }
  co_await asio::this_coro::reset_cancellation_state(asio::disable_cancellation());
  co_await exchange.stop();
  std::rethrow_exception(cancelled);
}

Task<> wait_for_sigterm() {
  audio_common::SigtermSet signals(co_await asio::this_coro::executor);
  boost::system::error_code failed;
  signals.add(SIGTERM, failed);
  if (failed) {
    log::warn(log_target, "Failed to register signal handler. Graceful shutdown will not be possible.");
    audio_common::Wakeup never(co_await asio::this_coro::executor);
    for (;;) co_await never.wait();
  }
  co_await signals.async_wait(asio::use_awaitable);
  log::info(log_target, "Received SIGTERM signal, stopping the main loop.");
}

Task<std::expected<void, std::string>> start_and_serve(ServiceSettings settings) {
  const auto loop = co_await asio::this_coro::executor;
  audio_common::Clock& clock = audio_common::system_clock();
  auto stored = load(settings.configuration_file);
  if (!stored) co_return std::unexpected(stored.error());
  const auto events = std::make_shared<postwire::Events>(loop, most_external_events);
  auto external_broker = co_await postwire::PostWireClient::create(events);
  if (!external_broker) co_return std::unexpected(external_broker.error());
  auto executor = Executor::rebuild_and_catch_up(audio_common::local_now(clock), (*stored)->scheduler_config,
                                                 Executor::OverfullDay::LeaveOut);
  if (!executor) co_return std::unexpected(audio_common::debug_text(executor.error()));

  CuecasterContext context(loop, settings.configuration_file, std::move(*stored), std::move(*executor),
                           std::move(*external_broker), clock);
  Sessions sessions(context);
  http::Server server(loop, routes(context, sessions));
  log::info(log_target, "Entering main loop...");
  const auto listening = server.listen(settings.address);
  if (listening) {
    audio_common::Tasks tasks(loop);
    tasks.spawn(external_mqtt_task(context, events, server));
    tasks.spawn(supervise_site(context, settings.site_settings_file, static_cast<std::uint16_t>(model::random_word())));
    tasks.spawn(tick_every_second(context));
    co_await wait_for_sigterm();
    co_await tasks.stop();
  }
  co_await server.stop(std::chrono::seconds(1));
  events->close();
  if (!listening) co_return std::unexpected(listening.error());
  log::info(log_target, "Main loop stopped. Exiting.");
  co_return std::expected<void, std::string>();
}

}  // namespace

std::expected<void, std::string> run_service(const ServiceSettings& settings) {
  asio::io_context loop(1);
  std::expected<void, std::string> result;
  asio::co_spawn(loop, start_and_serve(settings), [&](const std::exception_ptr& fault, auto outcome) {
    if (fault) std::rethrow_exception(fault);
    result = std::move(outcome);
  });
  loop.run();
  return result;
}

}  // namespace cuecaster::engine
