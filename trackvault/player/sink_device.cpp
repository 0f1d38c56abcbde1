#include "trackvault/player/sink_device.h"

#include <fmt/format.h>

#include "json/json.h"
#include "trackvault/player/lib_asound_conf_parser.h"

namespace trackvault::player {

using alsa_direct_syscalls::ChannelLayout;
using alsa_direct_syscalls::PcmConfig;

namespace sink_device {

struct Slave {
  std::uint64_t channels;
  std::string format;
  std::uint64_t rate;
  std::string pcm;
};
constexpr auto describe(json::As<Slave>) {
  return json::record("slave", json::open, json::member("channels", &Slave::channels),
                      json::member("format", &Slave::format), json::member("rate", &Slave::rate),
                      json::member("pcm", &Slave::pcm));
}

}  // namespace sink_device

std::expected<PcmConfig, std::string> read_pcm_config(std::string_view asound_conf, std::string_view sink_alsa_device) {
  const auto failure = [](std::string text) { return std::unexpected(std::move(text)); };
  const auto entries = lib_asound_conf_parser::parse(asound_conf);
  if (!entries) return failure(entries.error());
  const json::Value* pcm = entries->find("pcm");
  const json::Value* device = pcm ? pcm->find(sink_alsa_device) : nullptr;
  const json::Value* slave_value = device ? device->find("slave") : nullptr;
  if (!slave_value) return failure(fmt::format("no slave of pcm.{} in asound.conf", sink_alsa_device));
  const auto slave = json::read<sink_device::Slave>(*slave_value);
  if (!slave) return failure(fmt::format("slave of pcm.{} in asound.conf: {}", sink_alsa_device, slave.error().text));

  if (slave->format != "S16_LE") return failure(fmt::format("assertion failed: {} == S16_LE", slave->format));
  if (slave->rate != 48000) return failure(fmt::format("assertion failed: {} == 48000", slave->rate));
  if (!slave->pcm.starts_with("hw:")) return failure("assertion failed: slave_pcm.starts_with(\"hw:\")");
  const char expected_loopback_number = sink_alsa_device.back();
  if (!slave->pcm.ends_with(expected_loopback_number)) {
    return failure("assertion failed: slave_pcm.ends_with(expected_loopback_number)");
  }
  if (expected_loopback_number < '0' || expected_loopback_number > '9') {
    return failure(fmt::format("{} does not end in a loopback number", sink_alsa_device));
  }
  if (slave->channels != 1 && slave->channels != 2) {
    return failure(fmt::format("Can't handle output to {} channels.", slave->channels));
  }

  PcmConfig config;
  config.subdevice = static_cast<std::uint32_t>(expected_loopback_number - '0');
  config.channel_layout = slave->channels == 1 ? ChannelLayout::Mono : ChannelLayout::Stereo;
  return config;
}

}  // namespace trackvault::player
