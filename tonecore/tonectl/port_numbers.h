// LevelHub numbers the inputs, and apart from them the outputs, through all devices; libtonecore within each device.
#pragma once

#include <da_port.h>
#include <optional>
#include <span>
#include <utility>

namespace tonecore::tonectl {

struct DeviceSize {
  std::size_t outputs, inputs;
};

// The DSP's port for one of LevelHub's; nothing beyond the last device.
inline std::optional<da_port> resolve(da_port port, std::span<const DeviceSize> devices) {
  if (!da_port_has_state(&port, DA_PORT_IO)) return port;
  const bool is_output = da_port_has_state(&port, DA_PORT_OUTPUT);
  std::int32_t& number = is_output ? port.output : port.input;
  for (port.device = 0; std::cmp_less(port.device, devices.size()); ++port.device) {
    const std::size_t count = is_output ? devices[port.device].outputs : devices[port.device].inputs;
    if (std::cmp_less(number, count)) return port;
    number -= static_cast<std::int32_t>(count);
  }
  return std::nullopt;
}

}  // namespace tonecore::tonectl
