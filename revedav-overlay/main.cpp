// Runs once at boot: where the device's settings have USB enabled, has the kernel apply the devicetree overlay for it.
#include <fcntl.h>
#include <ivlog.h>
#include <string_view>
#include <zozuzozazu.h>

#include "base/file_descriptor.h"
#include "glib_support/handles.h"
#include "glib_support/log.h"

namespace {

using glib_support::log_error;
using glib_support::log_info;

constexpr const char* control_file = "/sys/devices/virtual/overlay/overlays";
constexpr std::string_view overlay = "overlay-usb-enabled.dtb";
constexpr int attempts = 120;
constexpr gulong pause_microseconds = 500'000;

// The service may come late at boot; one that doesn't come within a minute means no USB.
bool usb_enabled() {
  for (int attempt = 0; attempt < attempts; ++attempt) {
    const glib_support::Object<RevedavDbus> service(revedav_dbus__proxy_new_for_bus_sync(
        G_BUS_TYPE_SYSTEM, G_DBUS_PROXY_FLAGS_NONE, "com.dizo.RevEdav", "/com/dizo/RevEdav", nullptr, nullptr));
    gboolean enabled = FALSE;
    const bool answered = service && revedav_dbus__call_enabled_get_sync(service.get(), &enabled, nullptr, nullptr);
    g_usleep(pause_microseconds);
    if (answered) return enabled == TRUE;
  }
  return false;
}

bool revedav_overlay_apply() {
  if (!usb_enabled()) {
    log_info("USB devices are disabled");
    return true;
  }
  log_info("USB devices are enabled");
  // Never created: an ordinary file in its place would take the name and apply nothing.
  base::FileDescriptor control(::open(control_file, O_WRONLY | O_APPEND | O_CLOEXEC));
  if (!control) {
    log_error("Error opening devicetree overlay file");
    return false;
  }
  // The kernel takes each write for a whole name, and refuses an overlay through its result.
  return ::write(control.get(), overlay.data(), overlay.size()) == ssize_t(overlay.size()) &&
         ::close(control.release()) == 0;
}

}  // namespace

int main() {
  iv_log_syslog();
  log_info("revedav overlay starting");
  if (!revedav_overlay_apply()) {
    log_error("could not configure USB");
    return 1;
  }
  log_info("revedav overlay has been run successfully");
  return 0;
}
