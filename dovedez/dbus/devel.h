// com.dizo.Zeva1.Devel: the emulated accessory's buttons and LEDs, for developers and tests.
#pragma once

#include "dovedez/bus/object.h"
#include "dovedez/emulator/emulator.h"

namespace dovedez::dbus::devel {

// Takes LED fields.
using DevelHandle = Channel<std::uint32_t>*;

class DevelInterface {
 public:
  DevelInterface(bus::Connection& connection, emulator::EmulatorHandle emulator);

  bus::Object& object() { return object_; }
  DevelHandle handle() { return &led_fields_; }
  Task<> service_task();

 private:
  bus::Interface interface();
  Task<bus::Result<bus::Values>> single_click_button(const bus::Values& in);
  Task<bus::Result<bus::Values>> led_field();

  emulator::EmulatorHandle emulator_;
  Channel<std::uint32_t> led_fields_;
  bus::Object object_;
};

Task<> forward_led_field(emulator::LedFieldReceiver led_fields, DevelHandle devel);

}  // namespace dovedez::dbus::devel
