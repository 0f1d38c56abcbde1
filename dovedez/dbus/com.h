// com.dizo.Zeva1.Com, the accessory's face to the device: a signal for every click, and the LEDs that should be lit.
#pragma once

#include "dovedez/bus_binding/object.h"
#include "dovedez/dbus/com_handle.h"
#include "dovedez/zidid/zidid.h"

namespace dovedez::dbus::com {

class ComInterface {
 public:
  ComInterface(bus_binding::Connection& connection, zidid::Zidid& zidid);

  bus_binding::Object& object() { return object_; }
  ComHandle handle() { return ComHandle(requests_); }
  Task<> service_task();

 private:
  bus_binding::Interface interface(zidid::Zidid& zidid);
  bus_binding::Result<> set_led_mute(const bus_binding::Value& state);
  bus_binding::Result<> set_led_ch(const bus_binding::Value& channel);
  Task<bus_binding::Result<bus_binding::Values>> announced(bus_binding::Result<> set, const char* property,
                                                           const bus_binding::Value& value);
  void send_mute();
  void send_channel();

  std::uint8_t led_ch_ = 0;
  bool led_mute_ = false;
  Broadcast<LedChange> led_changes_;
  Channel<ComRequest> requests_;
  bus_binding::Object object_;
};

}  // namespace dovedez::dbus::com
