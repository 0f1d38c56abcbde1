// The service of a plugged-in accessory: from its bootloader to the bus, until SIGTERM or until it is lost.
#include "audio_common/time_limit.h"
#include "dovedez/main/accessory_services.h"
#include "dovedez/main/personalities.h"
#include "dovedez/main/termination.h"
#include "dovedez/main/update.h"
#include "dovedez/report/report.h"
#include "dovedez/sysfs_interruptor/interruptor.h"
#include "dovedez/utils/systemd.h"

namespace dovedez::main {

namespace {

using audio_common::NoValue;
using client::ClientError;
using client::ClientHandle;

Task<> log_statistics(Clock& clock, ClientHandle client) {
  for (;;) {
    co_await clock.sleep(5s);
    const auto statistics = co_await client.get_statistics();
    log::info(log_target, "{}", statistics.debug_text());
  }
}

Task<> start_report(Runtime& runtime, ClientHandle client, const std::optional<protocol::DeviceInfo>& loader_info) {
  if (!loader_info) co_return log::error(log_target, "no bootloader info found");
  const auto app_info = co_await client.device_info();
  if (!app_info) stop("Could not identify the app", app_info.error().text());
  runtime.spawn(report::report_task(runtime.clock(), *loader_info, *app_info, client));
}

// To be unplugged is no failure.
int status_after(const ClientError& error) {
  std::string_view loss;
  if (error.as<client::NoResponse>()) loss = "doesn't respond anymore. Perhaps it has been disconnected?";
  if (error.as<client::StreamExhausted>())
    loss = "stopped in the middle of a response. Perhaps it has been disconnected?";
  if (error.is_answer_of_loader()) loss = "was reset. Perhaps it was disconnected and connected again?";
  if (loss.empty()) {
    log::error(log_target, "An unexpected error was encountered during communication. ({})", error.debug_text());
    return 1;
  }
  log::info(log_target, "It looks like the volume controller {}", loss);
  return 0;
}

Task<> shut_down(Clock& clock, ClientHandle client, const dbus::DbusHandles& handles) {
  co_await release_buttons(clock, handles);
  auto reset = co_await audio_common::before(clock, clock.steady() + 5s, client.reset_device());
  if (!reset) co_return log::error(log_target, "Failed to reset device");
  const auto answer = co_await reset->wait();
  if (!answer) log::error(log_target, "An unexpected error was encountered during communication. (no answer)");
}

Task<int> supervise(Runtime& runtime, ClientHandle client, const dbus::DbusHandles& handles) {
  client::ErrorReceiver errors = co_await client.get_error_stream();
  // Only now: until here SIGTERM ends the process, in the middle of whatever pause.
  Termination& termination = Termination::watch(runtime);
  errors.wakes(termination.wakeup());
  while (!termination.requested()) {
    const auto error = errors.try_receive();
    if (error) {
      const int status = status_after(*error);
      utils::notify_stopping();
      co_return status;
    }
    if (error.error() == NoValue::closed) {
      log::error(log_target, "The client is dead");
      co_return 1;
    }
    if (error.error() == NoValue::lagged)
      log::error(log_target, "Can't keep up with errors");
    else
      co_await termination.wakeup().wait();
  }
  utils::notify_stopping();
  co_await shut_down(runtime.clock(), client, handles);
  co_return 0;
}

Task<int> serve(Runtime& runtime, const Options& options, ClientHandle client,
                std::optional<protocol::DeviceInfo> loader_info) {
  if (options.exit_after_jump) {
    log::info(log_target, "Jumped to app fw, exiting.");
    co_return 0;
  }
  utils::notify_status(utils::NotifyStatus::Connected);
  co_await sysfs_interruptor::start_watcher(runtime, client);
  bus_binding::Connection& connection = bus_binding::Connection::open(runtime, options.session_bus);
  dbus::DbusHandles handles;
  if (!options.disable_dbus) handles = co_await serve_accessory(connection, client, options.auto_led_toggler);
  if (options.echo_random_data) co_await client.echo_random_data();
  if (options.pwm_pulse) co_await client.set_pwm_pulse(*options.pwm_pulse);
  if (options.statistics) runtime.spawn(log_statistics(runtime.clock(), client));
  co_await start_report(runtime, client, loader_info);
  co_return co_await supervise(runtime, client, handles);
}

}  // namespace

Task<int> run_client(Runtime& runtime, const Options& options) {
  log::info(log_target, "Starting client.");
  auto serial = open_port(options.baud_rate);
  if (!serial) co_return 1;
  const auto link =
      client::loader::open_link(runtime, std::move(*serial), options.poll_rate.transform(saturated_milliseconds));
  utils::notify_ready();
  if (options.bypass_loader) {
    const ClientHandle client = client::start_app_client(runtime, link.app);
    co_return co_await serve(runtime, options, client, std::nullopt);
  }

  const auto prepared = co_await prepare_application(link, options);
  if (!prepared) co_return prepared.error();
  const auto client = co_await client::loader::jump_to_app(link);
  if (!client) stop("jump to app should be possible", client.error().text());
  std::optional loader_info = *prepared;
  co_return co_await serve(runtime, options, *client, std::move(loader_info));
}

}  // namespace dovedez::main
