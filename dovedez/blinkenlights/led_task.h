// What the six LEDs show: that which was asked for over D-Bus, and for a while after each click an answer to the hand.
#pragma once

#include "dovedez/client/handle.h"
#include "dovedez/dbus/com_handle.h"

namespace dovedez::blinkenlights {

// With auto_toggle every click flips its button's LED instead, and D-Bus has no say.
Task<> spawn_led_task(Runtime& runtime, dbus::com::ComHandle com, client::ClientHandle client, bool auto_toggle);

}  // namespace dovedez::blinkenlights
