#include "tonecore/tonectl/level_hub.h"

#include <plainkit.h>
#include <string_view>
#include <syslog.h>
#include <vector>

#include "tonecore/tonectl/notify.h"

namespace tonecore::tonectl {
namespace {

// Something of LevelHub's that the DSP has a port for.
template <class T>
struct Place {
  const T* described;
  da_port hub_port, port;
};

std::optional<int> number_in(const char* id) {
  int number = 0;
  return pk_str_to_int(id, &number) && number >= 0 ? std::optional(number) : std::nullopt;
}

std::vector<Place<lh_connection>> for_each_io(const lh_devices& hub, int direction, std::span<const DeviceSize> dsp) {
  std::vector<Place<lh_connection>> places;
  for (const lh_device& device : std::span(hub.devices, hub.count)) {
    for (const lh_connection& io : direction == DA_DIRECTION_INPUT ? std::span(device.inputs, device.input_count)
                                                                   : std::span(device.outputs, device.output_count)) {
      const auto device_id = number_in(device.id), io_id = number_in(io.id);
      if (!device_id || !io_id) {
        syslog(LOG_ERR, "%s id parsing error in %s", device_id ? "Input" : "Device", __func__);
        continue;
      }
      const da_port hub_port = da_port_device_direction(*device_id, direction, *io_id);
      if (const auto port = resolve(hub_port, dsp)) places.push_back({&io, hub_port, *port});
    }
  }
  return places;
}

void for_each_channel(const Place<lh_connection>& io, std::vector<Place<lh_channel>>& places) {
  for (const auto& connection : std::span(io.described->connection_types, io.described->connection_type_count)) {
    for (const auto& signaling : std::span(connection.signaling_types, connection.signaling_type_count)) {
      for (const lh_channel& channel : std::span(signaling.channels, signaling.channel_count)) {
        const auto connection_type = named(connection.name, da_strconnection_type);
        const auto signaling_type = named(signaling.name, da_strsignaling_type);
        const auto number = number_in(channel.id);
        if (!connection_type || !signaling_type || !number) {
          syslog(LOG_ERR, "%s parsing error in %s",
                 !connection_type  ? "Connection type"
                 : !signaling_type ? "Signaling type"
                                   : "Channel id",
                 __func__);
          continue;
        }
        const da_port port{io.port.device, io.port.output, io.port.input, *number, *connection_type, *signaling_type};
        places.push_back({&channel, io.hub_port, port});
      }
    }
  }
}

bool notify_current(const lh_channel& channel, const da_port& port) {
  return (channel.has_gain || channel.has_mute) &&
         notify_gain_and_mute(port, channel.has_gain ? std::optional<double>(channel.gain) : std::nullopt,
                              channel.has_mute ? std::optional(channel.mute) : std::nullopt);
}

}  // namespace

void LevelHub::Listener::on_change(const lh_property* changed) {
  const char* connection_type = nullptr;
  std::optional<double> gain;
  std::optional<bool> mute;
  for (; changed->name; ++changed) {
    const std::string_view name = changed->name;
    if (name == "ConnectionTypeSelected" && changed->type == 's') connection_type = changed->text;
    if (name == "Gain" && changed->type == 'i') gain = changed->integer;
    if (name == "Mute" && changed->type == 'b') mute = changed->flag;
  }
  if (connection_type) notify_connection_type(port, connection_type);
  notify_gain_and_mute(port, gain, mute);
}

template <class Watched>
void LevelHub::subscribe(sd_bus* bus, auto lh_subscribe, const Watched* watched, const da_port& port) {
  Listener& listener = listeners_.emplace_back(Listener{port});
  listener.subscription.reset(lh_subscribe(bus, watched, base::c_callback<&Listener::on_change>, &listener));
  if (listener.subscription) return;
  syslog(LOG_ERR, "Failed to add listener in %s",
         std::same_as<Watched, lh_channel> ? "new_channel_listener" : "new_io_listener");
}

void LevelHub::listen(sd_bus* bus, std::span<const DeviceSize> dsp_devices) {
  devices_.reset(lh_get_devices(bus));
  if (!devices_) return syslog(LOG_ERR, "Unable to get levelhub configuration");
  const auto inputs = for_each_io(*devices_, DA_DIRECTION_INPUT, dsp_devices);
  std::vector<Place<lh_channel>> channels;
  for (const auto& input : inputs) for_each_channel(input, channels);
  for (const auto& output : for_each_io(*devices_, DA_DIRECTION_OUTPUT, dsp_devices))
    for_each_channel(output, channels);

  for (const auto& input : inputs) subscribe(bus, lh_sub_connection_props, input.described, input.port);
  for (const auto& channel : channels) subscribe(bus, lh_sub_channel_props, channel.described, channel.port);
  for (const auto& input : inputs) echo_cancelling_.emplace_back(bus, input.hub_port, input.port);

  bool complete = true;
  for (const EchoCancelling& input : echo_cancelling_) complete &= input.apply_current();
  for (const auto& input : inputs) {
    const char* selected = input.described->connection_type_selected;
    complete &= !selected || notify_connection_type(input.port, selected);
  }
  for (const auto& channel : channels) complete &= notify_current(*channel.described, channel.port);
  // The start's own listener matches no signal.
  if (!complete) syslog(LOG_WARNING, "Failed to initialize listener '%s':'%s':'%s':'%s'", "", "", "", "");
}

}  // namespace tonecore::tonectl
