#include <cstring>
#include <fmt/format.h>
#include <string>
#include <syslog.h>
#include <vector>

#include "da_port.h"

namespace {

bool logging_enabled = true;

bool is_below(int value, int count) { return value >= 0 && value < count; }

}  // namespace

bool da_port_has_state(const da_port* port, int state) {
  const bool device = port->device >= 0, output = device && port->output >= 0, input = device && port->input >= 0;
  const bool io = output || input;
  switch (state) {
    case DA_PORT_DEVICE:
      return device;
    case DA_PORT_OUTPUT:
      return output;
    case DA_PORT_INPUT:
      return input;
    case DA_PORT_CHANNEL:
      return io && port->channel >= 0;
    case DA_PORT_IO:
      return io;
    case DA_PORT_BASE:
      return !device && port->output < 0 && port->input < 0 && port->channel < 0;
    case DA_PORT_CONNECTION_TYPE:
      return io && is_below(port->connection_type, DA_CONNECTION_COUNT);
    case DA_PORT_SIGNALING_TYPE:
      return io && is_below(port->signaling_type, DA_SIGNALING_COUNT);
    default:
      syslog(LOG_WARNING, "Returning false for invalid port state '%d'", state);
      return false;
  }
}

da_port da_port_device_direction_channel_props(int device, int direction, int index, int channel,
                                               const da_port_props* props) {
  if (direction != DA_DIRECTION_INPUT && direction != DA_DIRECTION_OUTPUT) return da_port_base();
  return {
      device,  direction == DA_DIRECTION_OUTPUT ? index : DA_UNSET, direction == DA_DIRECTION_INPUT ? index : DA_UNSET,
      channel, props ? props->connection_type : DA_UNSET,           props ? props->signaling_type : DA_UNSET};
}

da_port da_port_base() { return da_port_device(DA_UNSET); }
da_port da_port_device(int device) { return {device, DA_UNSET, DA_UNSET, DA_UNSET, DA_UNSET, DA_UNSET}; }
da_port da_port_device_output(int device, int output) { return da_port_device_output_props(device, output, nullptr); }
da_port da_port_device_input(int device, int input) { return da_port_device_input_props(device, input, nullptr); }
da_port da_port_device_output_props(int device, int output, const da_port_props* props) {
  return da_port_device_direction_props(device, DA_DIRECTION_OUTPUT, output, props);
}
da_port da_port_device_input_props(int device, int input, const da_port_props* props) {
  return da_port_device_direction_props(device, DA_DIRECTION_INPUT, input, props);
}
da_port da_port_device_output_channel(int device, int output, int channel) {
  return da_port_device_output_channel_props(device, output, channel, nullptr);
}
da_port da_port_device_input_channel(int device, int input, int channel) {
  return da_port_device_input_channel_props(device, input, channel, nullptr);
}
da_port da_port_device_output_channel_props(int device, int output, int channel, const da_port_props* props) {
  return da_port_device_direction_channel_props(device, DA_DIRECTION_OUTPUT, output, channel, props);
}
da_port da_port_device_input_channel_props(int device, int input, int channel, const da_port_props* props) {
  return da_port_device_direction_channel_props(device, DA_DIRECTION_INPUT, input, channel, props);
}
da_port da_port_device_direction(int device, int direction, int index) {
  return da_port_device_direction_props(device, direction, index, nullptr);
}
da_port da_port_device_direction_props(int device, int direction, int index, const da_port_props* props) {
  return da_port_device_direction_channel_props(device, direction, index, DA_UNSET, props);
}
da_port da_port_device_direction_channel(int device, int direction, int index, int channel) {
  return da_port_device_direction_channel_props(device, direction, index, channel, nullptr);
}

int da_port_get_device(const da_port* port) { return port ? port->device : DA_UNSET; }
int da_port_get_output(const da_port* port) { return port ? port->output : DA_UNSET; }
int da_port_get_input(const da_port* port) { return port ? port->input : DA_UNSET; }
int da_port_get_channel(const da_port* port) { return port ? port->channel : DA_UNSET; }
int da_port_get_connection_type(const da_port* port) { return port ? port->connection_type : DA_UNSET; }
int da_port_get_signaling_type(const da_port* port) { return port ? port->signaling_type : DA_UNSET; }

int da_port_get_direction(const da_port* port) {
  if (!port || !da_port_has_state(port, DA_PORT_IO)) return DA_UNSET;
  return da_port_has_state(port, DA_PORT_OUTPUT) ? DA_DIRECTION_OUTPUT : DA_DIRECTION_INPUT;
}

bool da_port_set_connection_type(da_port* port, int type) {
  if (!port || !is_below(type, DA_CONNECTION_COUNT)) return false;
  port->connection_type = type;
  return true;
}

bool da_port_set_signaling_type(da_port* port, int type) {
  if (!port || !is_below(type, DA_SIGNALING_COUNT)) return false;
  port->signaling_type = type;
  return true;
}

bool da_port_level_up(const da_port* port, da_port* higher) {
  const int direction = da_port_get_direction(port);
  if (direction == DA_UNSET || !higher) return false;
  const int index = direction == DA_DIRECTION_OUTPUT ? port->output : port->input;
  *higher = da_port_has_state(port, DA_PORT_CHANNEL) ? da_port_device_direction(port->device, direction, index)
                                                     : da_port_device(port->device);
  return true;
}

char* da_strport(const da_port* port) try {
  if (!port) return nullptr;
  std::vector<std::string> parts;
  const auto has = [&](int state) { return da_port_has_state(port, state); };
  if (has(DA_PORT_DEVICE)) parts.push_back(fmt::format("device: '{}'", port->device));
  if (has(DA_PORT_OUTPUT)) parts.push_back(fmt::format("output: '{}'", port->output));
  if (has(DA_PORT_INPUT)) parts.push_back(fmt::format("input: '{}'", port->input));
  if (has(DA_PORT_CHANNEL)) {
    const char* name = da_strchannel(port->channel);
    parts.push_back(fmt::format("channel: '{}' ('{}')", port->channel, name ? name : ""));
  }
  if (has(DA_PORT_CONNECTION_TYPE)) {
    parts.push_back(fmt::format("connection: '{}'", da_strconnection_type(port->connection_type)));
  }
  if (has(DA_PORT_SIGNALING_TYPE)) {
    parts.push_back(fmt::format("signaling: '{}'", da_strsignaling_type(port->signaling_type)));
  }
  return strdup(fmt::format("({})", fmt::join(parts, ", ")).c_str());
} catch (const std::bad_alloc&) {
  return nullptr;
}

void port_util_set_logging(bool enabled) { logging_enabled = enabled; }
bool port_util_is_logging_enabled() { return logging_enabled; }
