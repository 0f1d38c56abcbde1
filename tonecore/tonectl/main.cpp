// The daemon that serves the DSP API on the system bus. One thread, one event loop.
#include <csignal>
#include <cstring>
#include <syslog.h>

#include "sd_bus_support/handles.h"
#include "sd_bus_support/long_names.h"
#include "sd_bus_support/system_bus.h"
#include "tonecore/tonectl/level_hub.h"
#include "tonecore/tonectl/object_tree.h"
#include "tonecore/tonectl/power_control.h"

namespace tonecore::tonectl {
namespace {

// Of a call of libsystemd.
bool succeeded(int result, const char* failure) {
  if (result < 0) syslog(LOG_ERR, "%s (error: '%s', code: %d)", failure, std::strerror(-result), result);
  return result >= 0;
}

bool block_ending_signals() {
  sigset_t signals;
  if (sigemptyset(&signals) || sigaddset(&signals, SIGTERM) || sigaddset(&signals, SIGINT)) {
    syslog(LOG_WARNING, "Failed to add signals to set");
  } else if (sigprocmask(SIG_BLOCK, &signals, nullptr)) {
    syslog(LOG_WARNING, "Failed to setup signal blocking");
  } else {
    return true;
  }
  return false;
}

class Daemon {
 public:
  bool serve() {
    const bool has_bus = open_bus();
    if (!has_bus) syslog(LOG_ERR, "DBus failed to setup - continue to setup the DSP before failing");
    if (!objects_.publish(bus_.get()) || !has_bus) return false;
    level_hub_.listen(bus_.get(), objects_.devices());
    notify_poe_class(bus_.get());

    if (const int result = sd_bus_request_name(bus_.get(), bus_name, 0); result < 0) {
      syslog(LOG_ERR, "Failed to acquire service name '%s' (error: '%s', code %d)", bus_name, std::strerror(-result),
             result);
      return false;
    }
    syslog(LOG_INFO, "Started tonectl");
    const int result = sd_event_loop(loop_.get());
    return succeeded(result, "Event loop failed to start") && result == 0;
  }

 private:
  bool open_bus() {
    if (!succeeded(sd_bus_support::open_system_bus(base::out(bus_)), "Failed to open system DBus")) return false;
    if (!succeeded(sd_event_default(base::out(loop_)), "Failed to allocate DBus event")) return false;
    // Without its bus it serves nobody: it fails, and is started again.
    sd_bus_set_exit_on_disconnect(bus_.get(), true);
    return succeeded(sd_bus_support::refuse_long_names(bus_.get()), "Failed to filter calls") &&
           block_ending_signals() &&
           succeeded(sd_event_add_signal(loop_.get(), nullptr, SIGTERM, nullptr, nullptr),
                     "Failed to add SIGTERM event") &&
           succeeded(sd_event_add_signal(loop_.get(), nullptr, SIGINT, nullptr, nullptr),
                     "Failed to add SIGINT event") &&
           // Before the signals: to a name that has left the bus systemd sends SIGTERM, which must not hide the loss.
           succeeded(sd_bus_attach_event(bus_.get(), loop_.get(), SD_EVENT_PRIORITY_IMPORTANT),
                     "Failed to attach event to bus");
  }

  sd_bus_support::EventLoop loop_;
  sd_bus_support::Bus bus_;
  ObjectTree objects_;
  LevelHub level_hub_;
};

}  // namespace
}  // namespace tonecore::tonectl

int main() {
  syslog(LOG_INFO, "Starting tonectl");
  const int status = tonecore::tonectl::Daemon().serve() ? EXIT_SUCCESS : EXIT_FAILURE;
  da_free();
  syslog(LOG_INFO, "Shutting down tonectl (status: '%s', code: '%d')", status ? "failure" : "success", status);
  return status;
}
