// The client personality's way through the bootloader: it waits for an accessory, and sees that it has the device's
// firmware. What can't be mended at once is followed by a long pause, since systemd starts the program again.
#pragma once

#include "dovedez/client/loader.h"
#include "dovedez/main/options.h"

namespace dovedez::main {

// What the bootloader says of itself, when the application may be started; or the status to end with.
Task<std::expected<protocol::DeviceInfo, int>> prepare_application(const client::loader::LoaderLink& link,
                                                                   const Options& options);

}  // namespace dovedez::main
