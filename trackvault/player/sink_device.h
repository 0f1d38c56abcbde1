// Which sound card device a player writes to: the entry of /etc/asound.conf that the audio routing
// service named. Free of state.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "trackvault/player/alsa_direct_syscalls/pcm_config.h"

namespace trackvault::player {

// The error text says what is wrong with the configuration; no player can work with it.
std::expected<alsa_direct_syscalls::PcmConfig, std::string> read_pcm_config(std::string_view asound_conf,
                                                                            std::string_view sink_alsa_device);

}  // namespace trackvault::player
