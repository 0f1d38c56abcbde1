// The daemon from its start to its end, on the calling thread and GLib's default main loop.
#pragma once

#include "castwarden/daemon/sip_handler.h"

namespace castwarden {

struct Times {
  std::chrono::milliseconds end_when_disabled = std::chrono::seconds(60);
  SipHandler::Times sip;
};

// The exit status: 1 where it is to be started again, as after a failed start; else 0.
int run_daemon(Times times = {});

}  // namespace castwarden
