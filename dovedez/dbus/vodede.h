// The bridge to the device's I/O port daemon: the six buttons are ports there, made again whenever the daemon starts,
// and a click is a port that closes and opens.
#pragma once

#include "dovedez/bus_binding/object.h"
#include "dovedez/buttons.h"
#include "dovedez/requests.h"

namespace dovedez::dbus::vodede {

struct ButtonClicked {
  Button button;
};
struct Unregister : Asks<std::monostate> {};
using VodedeRequest = std::variant<ButtonClicked, Unregister>;

class VodedeHandle {
 public:
  explicit VodedeHandle(Channel<VodedeRequest>& queue) : queue_(&queue) {}
  Task<> send_button(Button button) const { return tell(*queue_, ButtonClicked{button}); }
  Task<std::monostate> delete_ports() const { return ask<Unregister>(*queue_); }

 private:
  Channel<VodedeRequest>* queue_;
};

bus_binding::Result<> check_port_index(std::int32_t index);

// com.dizo.ExternalIOMonitor, which the daemon asks about the ports. It has no state.
bus_binding::Interface external_io_monitor_interface();

VodedeHandle start_bridge(bus_binding::Connection& connection, bus_binding::Object& monitor);

}  // namespace dovedez::dbus::vodede
