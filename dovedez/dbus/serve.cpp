#include "dovedez/dbus/serve.h"

namespace dovedez::dbus {

namespace {

constexpr std::string_view log_target = "dovedez::dbus";

void serve_object(bus_binding::Object& object, std::string_view title) {
  log::info(log_target, "Zeva {} D-Bus API started", title);
  object.serve();
  log::info(log_target, R"(Serving an object: "{}" in interface: "{}")", object.interface().path,
            object.interface().name);
}

auto serve_with_task(Runtime& runtime, auto& interface, std::string_view title) {
  serve_object(interface.object(), title);
  runtime.spawn(interface.service_task());
  return interface.handle();
}

}  // namespace

DbusHandles serve(const DbusServices& services) {
  bus_binding::Connection& connection = services.connection;
  Runtime& runtime = connection.runtime();
  connection.request_name(services.name);
  log::info(log_target, R"(Started a D-Bus service: "{}")", services.name);

  DbusHandles handles;
  if (services.com) handles.com = serve_with_task(runtime, *services.com, "Com");
  if (services.devel) handles.devel = serve_with_task(runtime, *services.devel, "Devel");
  if (services.control) handles.control = serve_with_task(runtime, *services.control, "Control");
  if (services.device_config) {
    serve_object(services.device_config->object(), "device config api");
    handles.device_config = device_config::start_notifier(connection, services.device_config->status());
  }
  if (services.serve_external_io_monitor) {
    auto& monitor = runtime.make<bus_binding::Object>(connection, vodede::external_io_monitor_interface());
    serve_object(monitor, "External Io Monitor");
    handles.vodede = vodede::start_bridge(connection, monitor);
  }
  return handles;
}

}  // namespace dovedez::dbus
