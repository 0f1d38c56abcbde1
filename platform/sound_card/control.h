// One opened control device. Card 1 has the control "PCM Slave Active" for each capture side of its loopbacks. The
// program reads their events from a socket in the device's place. Any thread may call it.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <sound/asound.h>
#include <string>
#include <thread>

namespace platform::sound_card {

inline constexpr unsigned loopback_card = 1, loopback_capture_device = 1, subdevices = 8;

class Control {
 public:
  // `folder` has the recordings.
  Control(unsigned card, std::string folder, int flags);
  Control(const Control&) = delete;
  ~Control();

  int descriptor() const { return sockets_[0]; }  // the program closes it
  int preferred_subdevice() const { return preferred_subdevice_; }

  // 0, or a negative error number.
  int ioctl(unsigned long request, void* argument);

 private:
  unsigned element_count() const { return card_ == loopback_card ? subdevices : 0; }
  int find(snd_ctl_elem_id& id) const;
  bool active(unsigned subdevice) const;
  void subscribe();

  const unsigned card_;
  const std::string folder_;
  int sockets_[2] = {-1, -1};
  std::atomic<int> preferred_subdevice_ = -1;

  std::mutex mutex_;
  std::condition_variable closing_changed_;
  bool closing_ = false;
  std::thread watcher_;
};

}  // namespace platform::sound_card
