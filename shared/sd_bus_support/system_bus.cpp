#include "sd_bus_support/system_bus.h"

#include <cstdlib>

#include "sd_bus_support/handles.h"

namespace sd_bus_support {

int open_system_bus(sd_bus** bus) {
  const char* const address = ::secure_getenv("DBUS_SYSTEM_BUS_ADDRESS");
  Bus opened;
  int result = sd_bus_new(base::out(opened));
  if (result >= 0)
    result = sd_bus_set_address(opened.get(), address ? address : "unix:path=/run/dbus/system_bus_socket");
  if (result >= 0) result = sd_bus_set_bus_client(opened.get(), true);
  if (result >= 0) result = sd_bus_negotiate_fds(opened.get(), false);
  if (result >= 0) result = sd_bus_start(opened.get());
  if (result >= 0) *bus = opened.release();
  return result;
}

}  // namespace sd_bus_support
