#include "dovedez/main/accessory_services.h"

#include "audio_common/time_limit.h"
#include "dovedez/blinkenlights/led_task.h"
#include "dovedez/main/personalities.h"

namespace dovedez::main {

namespace {

Task<> forward_buttons(client::ClientHandle client, dbus::com::ComHandle com, dbus::vodede::VodedeHandle vodede) {
  client::EventReceiver events = co_await client.get_event_stream();
  for (;;) {
    const auto event = co_await events.next();
    if (!event) co_return;
    if (!event->is_click()) continue;
    co_await com.single_clicked_button(event->button);
    co_await vodede.send_button(event->button);
  }
}

}  // namespace

Task<dbus::DbusHandles> serve_accessory(bus_binding::Connection& connection, client::ClientHandle client,
                                        bool auto_led_toggler, dbus::devel::DevelInterface* devel) {
  Runtime& runtime = connection.runtime();
  auto& com = runtime.make<dbus::com::ComInterface>(connection, zidid::init(connection));
  const dbus::DbusHandles handles = dbus::serve({.connection = connection,
                                                 .name = "com.dizo.Dovedez1",
                                                 .com = &com,
                                                 .devel = devel,
                                                 .serve_external_io_monitor = true});
  runtime.spawn(forward_buttons(client, *handles.com, *handles.vodede));
  co_await blinkenlights::spawn_led_task(runtime, *handles.com, client, auto_led_toggler);
  co_return handles;
}

Task<> release_buttons(Clock& clock, const dbus::DbusHandles& handles) {
  if (!handles.vodede) co_return;
  const auto released = co_await audio_common::before(clock, clock.steady() + 5s, handles.vodede->delete_ports());
  if (!released) log::warn(log_target, "Could not unregister buttons in a reasonable time");
}

}  // namespace dovedez::main
