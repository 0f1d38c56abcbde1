#include "dovedez/dbus/devel.h"

namespace dovedez::dbus::devel {

using bus_binding::Values;

DevelInterface::DevelInterface(bus_binding::Connection& connection, emulator::EmulatorHandle emulator)
    : emulator_(emulator), led_fields_(connection.runtime().executor(), 8), object_(connection, interface()) {}

bus_binding::Interface DevelInterface::interface() {
  return {
      .name = "com.dizo.Zeva1.Devel",
      .path = "/com/dizo/Zeva1/Devel",
      .methods = {{.name = "SingleClickButton",
                   .in = {{"button", "s"}},
                   .out = {{"", "s"}},
                   .run = [this](const Values& in) { return single_click_button(in); }},
                  {.name = "LedField", .out = {{"", "u"}}, .run = [this](const Values&) { return led_field(); }}},
      .signals = {{"LedFieldSet", {"msg", "u"}}},
  };
}

Task<bus_binding::Result<Values>> DevelInterface::single_click_button(const Values& in) {
  const auto button = button_named(std::get<std::string>(in[0]));
  if (!button) co_return bus_binding::failure(SD_BUS_ERROR_INVALID_ARGS, "Invalid string");
  co_await emulator_.click(*button);
  co_return in;
}

Task<bus_binding::Result<Values>> DevelInterface::led_field() {
  const bus_binding::Value field = co_await emulator_.led_field();
  co_return Values(1, field);
}

Task<> DevelInterface::service_task() {
  for (;;) {
    const auto field = co_await led_fields_.receive();
    if (!field) co_return;
    object_.emit("LedFieldSet", "u", *field);
  }
}

Task<> forward_led_field(emulator::LedFieldReceiver led_fields, DevelHandle devel) {
  for (;;) {
    const auto field = co_await led_fields.next();
    if (!field) co_return;
    co_await devel->send(*field);
  }
}

}  // namespace dovedez::dbus::devel
