// What ALSA knows of a capture device. Failures are written to the system log.
#pragma once

#include <alsa/asoundlib.h>
#include <fmt/core.h>
#include <optional>
#include <string>

#include "base/owned.h"

namespace gst::capbin {

using Control = base::Owned<snd_ctl_t, snd_ctl_close>;

struct DeviceInfo {
  std::string card;  // "hw:1"
  unsigned device = 0, subdevice = 0;
  bool loopback = false;
};

// Waits up to a second for a device that is busy.
std::optional<DeviceInfo> read_device_info(const std::string& name);

Control open_control(const std::string& card);

// Whether a loopback's other side plays; `bin_name` is for the log.
std::optional<bool> read_slave_active(const DeviceInfo& info, const std::string& bin_name);

void log_failure(const std::string& text);

}  // namespace gst::capbin
