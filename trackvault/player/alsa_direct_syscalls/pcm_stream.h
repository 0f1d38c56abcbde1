// One opened playback device, spoken to through the kernel's own calls. Owned and used by one thread at
// a time; closing it drops what is still queued.
#pragma once

#include <cstddef>
#include <cstdint>
// The kernel's header leans on these.
#include <chrono>
#include <expected>
#include <optional>
#include <sound/asound.h>
#include <span>
#include <sys/ioctl.h>
#include <system_error>
#include <time.h>
#include <utility>

#include "base/file_descriptor.h"
#include "trackvault/player/alsa_direct_syscalls/pcm_config.h"

namespace trackvault::player::alsa_direct_syscalls {

struct OpenError {
  std::error_code code;
  std::string_view text;  // where no system error says it

  std::string message() const { return text.empty() ? code.message() : std::string(text); }
};

class PcmStream {
 public:
  // Opens, configures and prepares the device; blocks. A device that can't do what every sound card of
  // the loudspeaker does ends the process.
  static std::expected<PcmStream, OpenError> open(const PcmConfig& config);

  int descriptor() const { return descriptor_.get(); }

  // Frames taken, or the error: resource_unavailable_try_again when the buffer is full.
  std::expected<std::size_t, std::errc> writei_frames(const void* frames, std::size_t count);

  // Plays what is queued although the buffer isn't full.
  void start();
  // How long what is queued takes to play; nothing on a device that has stopped or is gone.
  std::chrono::milliseconds queued() const;

 private:
  PcmStream(base::FileDescriptor descriptor, const PcmConfig& config)
      : descriptor_(std::move(descriptor)), config_(config) {}

  std::expected<void, OpenError> set_hw_params();
  void set_sw_params();

  base::FileDescriptor descriptor_;
  PcmConfig config_;
  snd_pcm_sw_params software_{};
};

}  // namespace trackvault::player::alsa_direct_syscalls
