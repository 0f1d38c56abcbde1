// com.dizo.Zeva1.Control, for installers: the port's mode, whether an accessory was detected, and the button lock.
// It keeps nothing: the detector and the user's file are asked each time.
#pragma once

#include "dovedez/bus_binding/object.h"
#include "dovedez/dbus/settings.h"
#include "dovedez/zidid/zidid.h"

namespace dovedez::dbus::control {

// Has the changes announced that come from the detector.
class ControlHandle {
 public:
  explicit ControlHandle(Channel<const char*>& changed_properties) : queue_(&changed_properties) {}
  Task<> mode_changed() const { return tell(*queue_, "Mode"); }
  Task<> detected_changed() const { return tell(*queue_, "Detected"); }

 private:
  Channel<const char*>* queue_;
};

class ControlInterface {
 public:
  // There is no detector on a device whose I/O port can't carry a serial line.
  ControlInterface(bus_binding::Connection& connection, zidid::Zidid& zidid,
                   std::optional<zeva_detector::DetectorHandle> detector, LockSettings& lock_settings);

  bus_binding::Object& object() { return object_; }
  ControlHandle handle() { return ControlHandle(changed_); }
  Task<> service_task();

 private:
  bus_binding::Interface interface(zidid::Zidid& zidid);
  Task<zeva_detector::PortState> port_state();
  Task<bus_binding::Result<bus_binding::Value>> mode();
  Task<bus_binding::Result<bus_binding::Value>> loopback();
  Task<bus_binding::Result<bus_binding::Value>> detected();
  Task<bus_binding::Result<>> set_mode(const bus_binding::Value& text);
  Task<bus_binding::Result<>> set_mode_and_announce(const bus_binding::Value& text);
  Task<bus_binding::Result<>> set_loopback(const bus_binding::Value& flag);
  Task<bus_binding::Result<>> set_lock_enabled(const bus_binding::Value& flag);
  Task<bus_binding::Result<>> set_lock_timeout(const bus_binding::Value& seconds);

  Runtime& runtime_;
  std::optional<zeva_detector::DetectorHandle> detector_;
  LockSettings& lock_settings_;
  Wakeup wakeup_;
  Channel<const char*> changed_;
  bus_binding::Object object_;
};

}  // namespace dovedez::dbus::control
