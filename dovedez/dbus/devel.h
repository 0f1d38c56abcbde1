// com.dizo.Zeva1.Devel: the emulated accessory's buttons and LEDs, for developers and tests.
#pragma once

#include "dovedez/bus_binding/object.h"
#include "dovedez/emulator/emulator.h"

namespace dovedez::dbus::devel {

// Takes LED fields.
using DevelHandle = Channel<std::uint32_t>*;

class DevelInterface {
 public:
  DevelInterface(bus_binding::Connection& connection, emulator::EmulatorHandle emulator);

  bus_binding::Object& object() { return object_; }
  DevelHandle handle() { return &led_fields_; }
  Task<> service_task();

 private:
  bus_binding::Interface interface();
  Task<bus_binding::Result<bus_binding::Values>> single_click_button(const bus_binding::Values& in);
  Task<bus_binding::Result<bus_binding::Values>> led_field();

  emulator::EmulatorHandle emulator_;
  Channel<std::uint32_t> led_fields_;
  bus_binding::Object object_;
};

Task<> forward_led_field(emulator::LedFieldReceiver led_fields, DevelHandle devel);

}  // namespace dovedez::dbus::devel
