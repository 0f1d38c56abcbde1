// The daemon's connection with its name, run by GLib's default main loop. Everything here is that loop's thread's.
#pragma once

#include "glib_support/source.h"
#include "sd_bus_support/handles.h"

namespace castwarden {

class SystemBus {
 public:
  // Logs what goes wrong. `on_lost` is called when the bus has gone.
  static std::unique_ptr<SystemBus> open(glib_support::Function on_lost);

  sd_bus* get() const { return bus_.get(); }

 private:
  struct LoopSource;

  glib_support::Function on_lost_;
  sd_bus_support::EventLoop loop_;
  sd_bus_support::Bus bus_;
  glib_support::Source source_;
};

}  // namespace castwarden
