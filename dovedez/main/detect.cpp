// The service that always runs: it owns the port's mode and the lock's settings, and looks for an accessory.
#include "dovedez/dbus/serve.h"
#include "dovedez/main/personalities.h"
#include "dovedez/main/termination.h"
#include "dovedez/utils/systemd.h"

namespace dovedez::main {

namespace {

using zeva_detector::DetectorEvent;

Task<> forward_detections(zeva_detector::EventReceiver events, dbus::control::ControlHandle control,
                          dbus::device_config::DeviceConfigHandle device_config) {
  for (;;) {
    const auto event = co_await events.next();
    if (!event) co_return;
    if (event == DetectorEvent::Detected) {
      co_await control.detected_changed();
      co_await device_config.detected();
    } else {
      co_await control.mode_changed();
      co_await device_config.set_enabled(event == DetectorEvent::Enabled);
    }
  }
}

}  // namespace

Task<int> run_detect(Runtime& runtime, const Options& options) {
  log::info(log_target, "Zeva detection subcommand");
  bus_binding::Connection& connection = bus_binding::Connection::open(runtime, options.session_bus);
  std::optional<zeva_detector::DetectorHandle> detector;
  if (utils::serial_over_io_supported()) detector = co_await zeva_detector::start(runtime);

  auto& lock_settings = runtime.make<dbus::LockSettings>(runtime.executor());
  dbus::DbusServices services{.connection = connection, .name = "com.dizo.Rerovovazo1"};
  services.control =
      &runtime.make<dbus::control::ControlInterface>(connection, zidid::init(connection), detector, lock_settings);
  std::optional<zeva_detector::EventReceiver> events;
  if (detector) {
    // Before anybody can call: no switch may go unheard.
    auto receiver = co_await detector->subscribe();
    events = std::move(receiver);
    const auto state = co_await detector->request();
    services.device_config = &runtime.make<dbus::device_config::DeviceConfigInterface>(
        connection, *detector, lock_settings, is_enabled(state.mode));
  }
  const dbus::DbusHandles handles = dbus::serve(services);
  if (events) runtime.spawn(forward_detections(std::move(*events), *handles.control, *handles.device_config));

  Termination& termination = Termination::watch(runtime);
  utils::notify_ready();
  co_await termination.wait();
  log::info(log_target, "Kindly asked to exit");
  co_return 0;
}

}  // namespace dovedez::main
