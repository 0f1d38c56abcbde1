// The power class that the device is fed with, on which the amplifiers' gain depends. For one thread at a time.
#pragma once

#include <da_types.h>

namespace tonecore {

// Applies every amplifier's gain again.
da_error set_poe_class(int poe_class);
void forget_poe_class();

}  // namespace tonecore
