// com.dizo.Zeva1.Com, the accessory's face to the device: a signal for every click, and the LEDs that should be lit.
#pragma once

#include "dovedez/bus/object.h"
#include "dovedez/dbus/com_handle.h"
#include "dovedez/zidid/zidid.h"

namespace dovedez::dbus::com {

class ComInterface {
 public:
  ComInterface(bus::Connection& connection, zidid::Zidid& zidid);

  bus::Object& object() { return object_; }
  ComHandle handle() { return ComHandle(requests_); }
  Task<> service_task();

 private:
  bus::Interface interface(zidid::Zidid& zidid);
  bus::Result<> set_led_mute(const bus::Value& state);
  bus::Result<> set_led_ch(const bus::Value& channel);
  Task<bus::Result<bus::Values>> announced(bus::Result<> set, const char* property, const bus::Value& value);
  void send_mute();
  void send_channel();

  std::uint8_t led_ch_ = 0;
  bool led_mute_ = false;
  Broadcast<LedChange> led_changes_;
  Channel<ComRequest> requests_;
  bus::Object object_;
};

}  // namespace dovedez::dbus::com
