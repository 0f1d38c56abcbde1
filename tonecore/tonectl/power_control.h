// The power class that the device is fed with. It is read once: it can't change while the device runs.
#pragma once

#include <systemd/sd-bus.h>

namespace tonecore::tonectl {

// A device without that service has none.
void notify_poe_class(sd_bus* bus);

}  // namespace tonecore::tonectl
