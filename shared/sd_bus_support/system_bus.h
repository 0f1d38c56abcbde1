// The system bus for programs to which nobody sends descriptors. With sd_bus_open_system any account could fill this
// process's table with its own, also in calls that are refused, until the connection ends.
#pragma once

#include <systemd/sd-bus.h>

namespace sd_bus_support {

// Fails with a negative error number.
int open_system_bus(sd_bus** bus);

}  // namespace sd_bus_support
