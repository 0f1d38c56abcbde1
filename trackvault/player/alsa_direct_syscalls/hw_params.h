// The kernel's description of what a device can do, narrowed down to what it shall do.
#pragma once

#include <cstdint>
#include <sound/asound.h>
#include <sys/ioctl.h>
#include <time.h>

namespace trackvault::player::alsa_direct_syscalls {

class HwParams {
 public:
  // Everything that the device can do.
  static HwParams any(int descriptor);

  void set_mask(int parameter, unsigned value);  // a device without it ends the process
  [[nodiscard]] bool check_param_range(int parameter, std::uint32_t value);

  void install(int descriptor);

 private:
  snd_pcm_hw_params params_{};
};

}  // namespace trackvault::player::alsa_direct_syscalls
