// sd-bus refuses a question about an unknown interface or property with the whole names that the caller gave. Where
// they fill the bus's limit the answer passes it, and the bus throws out whoever sends that.
#pragma once

#include <systemd/sd-bus.h>

namespace sd_bus_support {

// Has such a call refused before anybody quotes it, for the life of the connection. Fails with a negative error number.
int refuse_long_names(sd_bus* bus);

}  // namespace sd_bus_support
