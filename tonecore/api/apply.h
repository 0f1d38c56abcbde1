// Stored settings on their way to the backends, beyond what da_settings.h offers. For one thread at a time.
#pragma once

#include "da_settings.h"

namespace tonecore {

// After a change of the store that the backend hasn't seen: applies what a getter gives for the port, even if it
// inherits that, and then what the ports below have of their own. Takes DA_API_ALL.
da_error apply_anew(const da_port* port, da_api api);

}  // namespace tonecore
