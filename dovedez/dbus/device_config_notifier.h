// Tells the device's configuration service which of the unit's properties have changed, and keeps the two that the
// interface can't ask for: "enabled" from the detector's events, "connected" from the status of the client's unit.
#pragma once

#include "dovedez/dbus/device_config.h"

namespace dovedez::dbus::device_config {

class DeviceConfigHandle {
  using Event = zeva_detector::DetectorEvent;

 public:
  explicit DeviceConfigHandle(Channel<Event>& queue) : queue_(&queue) {}
  Task<> set_enabled(bool enabled) const { return tell(*queue_, enabled ? Event::Enabled : Event::Disabled); }
  Task<> detected() const { return tell(*queue_, Event::Detected); }

 private:
  Channel<Event>* queue_;
};

DeviceConfigHandle start_notifier(bus_binding::Connection& connection, DeviceConfigInterface::Status& status);

}  // namespace dovedez::dbus::device_config
