// The daemon from its start to its end, on the calling thread and GLib's default main loop.
#pragma once

#include "castwarden/daemon/sip_handler.h"

namespace castwarden {

struct Times {
  std::chrono::milliseconds end_when_disabled = std::chrono::seconds(60);
  SipHandler::Times sip;
};

// The exit status: 1 after a failed start or without a bus, so that it is started again; else 0.
int run_daemon(Times times = {});

}  // namespace castwarden
