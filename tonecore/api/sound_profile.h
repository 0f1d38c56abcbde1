// A sound profile on one port. For one thread at a time.
#pragma once

#include "tonecore.h"

namespace tonecore {

// da_set_sound_profile_1 without its care for the ports below, for a walk that comes to them by itself.
da_error set_own_sound_profile(const da_port* port, const char* name);

}  // namespace tonecore
