// What the client and the loopback personality do alike once an application answers: the accessory on the bus, its
// clicks forwarded and its LEDs driven.
#pragma once

#include "dovedez/client/handle.h"
#include "dovedez/dbus/serve.h"

namespace dovedez::main {

Task<dbus::DbusHandles> serve_accessory(bus_binding::Connection& connection, client::ClientHandle client,
                                        bool auto_led_toggler, dbus::devel::DevelInterface* devel = nullptr);

// Takes the buttons out of the I/O port daemon, if they were put in; five seconds at most.
Task<> release_buttons(Clock& clock, const dbus::DbusHandles& handles);

}  // namespace dovedez::main
