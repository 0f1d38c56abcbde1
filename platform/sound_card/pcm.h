// One opened playback or capture device. The program polls an eventfd in its place, which is full while the buffer is
// too full to write to, or full enough to read from; a thread follows the clock meanwhile. Any thread may call it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <sound/asound.h>
#include <sys/ioctl.h>
#include <thread>
#include <time.h>
#include <vector>

#include "platform/sound_card/capture.h"
#include "platform/sound_card/recording.h"

namespace platform::sound_card {

struct Switches {
  double speed = 1;
  unsigned most_channels = 2;
  std::uint64_t starve_after = 0;  // frames; 0: never
  std::uint64_t pull_after = 0;
};

class Pcm {
 public:
  Pcm(int descriptor, unsigned card, unsigned device, unsigned subdevice, const Switches& switches,
      std::unique_ptr<Capture> capture);
  Pcm(const Pcm&) = delete;
  ~Pcm();

  bool occupies(unsigned card, unsigned subdevice, bool capture) const {
    return card == card_ && subdevice == subdevice_ && capture == bool(capture_);
  }
  Recording& recording() { return recording_; }

  // 0, or a negative error number, as the kernel's drivers return it.
  int ioctl(unsigned long request, void* argument);

 private:
  using Clock = std::chrono::steady_clock;

  int info(snd_pcm_info& info) const;
  int hw_refine(snd_pcm_hw_params& params) const;
  int hw_params(snd_pcm_hw_params& params);
  int sw_params(snd_pcm_sw_params& params);
  int prepare();
  int start();
  int drop();
  int status(snd_pcm_status& status);
  int sync_pointers(snd_pcm_sync_ptr& pointers) const;
  int read(snd_xferi& transfer, std::unique_lock<std::mutex>& lock);
  int write(snd_xferi& transfer);
  long write_frames(const std::byte* frames, std::uint64_t count);

  void advance();  // plays the whole periods that the clock says
  void play_until(std::uint64_t frame);
  void run();
  std::uint64_t queued() const { return written_ - played_; }
  std::uint64_t room() const { return buffer_size_ - queued(); }
  Clock::time_point time_of(std::uint64_t frame) const;
  void show_readiness();
  bool waits() const { return shown_full_ != bool(capture_); }

  const int descriptor_;
  const unsigned card_, device_, subdevice_;
  const Switches switches_;
  Recording recording_;
  const std::unique_ptr<Capture> capture_;  // none for playback

  std::mutex mutex_;
  std::condition_variable changed_;
  snd_pcm_state_t state_ = SNDRV_PCM_STATE_OPEN;
  unsigned channels_ = 0, rate_ = 0;
  std::uint64_t buffer_size_ = 0, period_size_ = 0;  // frames
  snd_pcm_sw_params software_{};
  std::vector<std::byte> ring_;
  std::uint64_t written_ = 0,
                played_ = 0;         // frames since prepare; of a capture, the clock writes and the program plays
  std::uint64_t played_before_ = 0;  // frames up to prepare
  Clock::time_point started_;
  bool shown_full_ = false;
  bool closing_ = false;
  std::thread waker_;
};

}  // namespace platform::sound_card
