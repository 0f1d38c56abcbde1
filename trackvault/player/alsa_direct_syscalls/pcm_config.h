// The playback device of a player, as every playback opens it.
#pragma once

#include <cstdint>
#include <optional>

namespace trackvault::player::alsa_direct_syscalls {

enum class ChannelLayout : std::uint8_t { Stereo, Mono };

struct PcmConfig {
  std::optional<std::uint32_t> subdevice;
  std::uint32_t card = 1;
  std::uint32_t device = 0;
  std::uint32_t rate = 48000;         // frames per second
  std::uint32_t buffer_size = 48000;  // frames
  std::uint32_t period_size = 4800;   // frames
  ChannelLayout channel_layout = ChannelLayout::Stereo;
};

}  // namespace trackvault::player::alsa_direct_syscalls
