// Stored settings on their way to the backends, beyond what da_settings.h offers. For one thread at a time.
#pragma once

#include "da_settings.h"

namespace tonecore {

// After a change of the store that the backend hasn't seen: applies what a getter gives for the port, even if it
// inherits that, and then what the ports below have of their own. Goes on after a failure below, and gives it back.
da_error apply_anew(const da_port* port, da_api api);

// The last step of whatever sets and stores. The backend has laid the port's new setting over what the ports below have
// of their own, such as an offset in the product's file. Does nothing while stored settings are applied: that walk gets
// to those ports itself.
void restore_below(const da_port* port, da_api api);

}  // namespace tonecore
