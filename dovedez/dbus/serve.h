// Puts a personality on the bus: its name, its objects, and a task for each. Every failure is a stop.
#pragma once

#include "dovedez/dbus/com.h"
#include "dovedez/dbus/control.h"
#include "dovedez/dbus/devel.h"
#include "dovedez/dbus/device_config_notifier.h"
#include "dovedez/dbus/vodede.h"

namespace dovedez::dbus {

struct DbusServices {
  bus_binding::Connection& connection;
  const char* name;
  com::ComInterface* com = nullptr;
  devel::DevelInterface* devel = nullptr;
  control::ControlInterface* control = nullptr;
  device_config::DeviceConfigInterface* device_config = nullptr;
  bool serve_external_io_monitor = false;
};

// One for each object that is served.
struct DbusHandles {
  std::optional<com::ComHandle> com;
  std::optional<devel::DevelHandle> devel;
  std::optional<control::ControlHandle> control;
  std::optional<device_config::DeviceConfigHandle> device_config;
  std::optional<vodede::VodedeHandle> vodede;
};

DbusHandles serve(const DbusServices& services);

}  // namespace dovedez::dbus
