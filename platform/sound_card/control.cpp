#include "platform/sound_card/control.h"

#include <array>
#include <cstring>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/sound_card/quiet_thread.h"
#include "platform/sound_card/recording.h"

namespace platform::sound_card {

namespace {

snd_ctl_elem_id element(unsigned subdevice) {
  return {.numid = subdevice + 1,
          .iface = SNDRV_CTL_ELEM_IFACE_PCM,
          .device = loopback_capture_device,
          .subdevice = subdevice,
          .name = "PCM Slave Active",
          .index = 0};
}

}  // namespace

Control::Control(unsigned card, std::string folder, int flags) : card_(card), folder_(std::move(folder)) {
  ::socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC | (flags & O_NONBLOCK ? SOCK_NONBLOCK : 0), 0, sockets_);
}

Control::~Control() {
  {
    const std::lock_guard lock(mutex_);
    closing_ = true;
  }
  closing_changed_.notify_all();
  if (watcher_.joinable()) watcher_.join();
  ::close(sockets_[1]);
}

// By its number, or else by its name; the id is completed. Returns the subdevice.
int Control::find(snd_ctl_elem_id& id) const {
  const unsigned subdevice = id.numid != 0 ? id.numid - 1 : id.subdevice;
  const snd_ctl_elem_id whole = element(subdevice);
  const bool named =
      id.iface == whole.iface && id.device == whole.device && std::memcmp(id.name, whole.name, sizeof id.name) == 0;
  if (subdevice >= element_count() || (id.numid == 0 && !named)) return -ENOENT;
  id = whole;
  return subdevice;
}

bool Control::active(unsigned subdevice) const { return Recording::is_played(Recording::path_of(folder_, subdevice)); }

int Control::ioctl(unsigned long request, void* argument) {
  switch (request) {
    case SNDRV_CTL_IOCTL_PVERSION:
      *static_cast<int*>(argument) = SNDRV_CTL_VERSION;
      return 0;
    case SNDRV_CTL_IOCTL_CARD_INFO: {
      auto& info = *static_cast<snd_ctl_card_info*>(argument) = {};
      info.card = card_;
      for (unsigned char* const text : {info.id, info.driver, info.name})
        std::strcpy(reinterpret_cast<char*>(text), card_ == loopback_card ? "Loopback" : "Microphone");
      return 0;
    }
    case SNDRV_CTL_IOCTL_PCM_PREFER_SUBDEVICE:
      preferred_subdevice_ = *static_cast<int*>(argument);
      return 0;
    case SNDRV_CTL_IOCTL_SUBSCRIBE_EVENTS:
      if (*static_cast<int*>(argument) > 0) subscribe();
      return 0;
    case SNDRV_CTL_IOCTL_ELEM_LIST: {
      auto& list = *static_cast<snd_ctl_elem_list*>(argument);
      list.count = element_count();
      for (list.used = 0; list.used < list.space && list.offset + list.used < list.count; ++list.used)
        list.pids[list.used] = element(list.offset + list.used);
      return 0;
    }
    case SNDRV_CTL_IOCTL_ELEM_INFO: {
      auto& info = *static_cast<snd_ctl_elem_info*>(argument);
      info.type = SNDRV_CTL_ELEM_TYPE_BOOLEAN;
      info.access = SNDRV_CTL_ELEM_ACCESS_READ;
      info.count = 1;
      return std::min(find(info.id), 0);
    }
    case SNDRV_CTL_IOCTL_ELEM_READ: {
      auto& value = *static_cast<snd_ctl_elem_value*>(argument);
      const int subdevice = find(value.id);
      if (subdevice >= 0) value.value.integer.value[0] = active(subdevice);
      return std::min(subdevice, 0);
    }
    default:
      return -ENOTTY;
  }
}

// The player may be another process, and may be killed: nothing tells of that but its lock.
void Control::subscribe() {
  if (watcher_.joinable() || element_count() == 0) return;
  std::array<bool, subdevices> known;
  for (unsigned subdevice = 0; subdevice < subdevices; ++subdevice) known[subdevice] = active(subdevice);
  watcher_ = quiet_thread([this, known]() mutable {
    std::unique_lock lock(mutex_);
    while (!closing_changed_.wait_for(lock, std::chrono::milliseconds(20), [this] { return closing_; }))
      for (unsigned subdevice = 0; subdevice < subdevices; ++subdevice) {
        if (known[subdevice] == active(subdevice)) continue;
        known[subdevice] = !known[subdevice];
        const snd_ctl_event event{SNDRV_CTL_EVENT_ELEM, {.elem = {SNDRV_CTL_EVENT_MASK_VALUE, element(subdevice)}}};
        ::send(sockets_[1], &event, sizeof event, MSG_DONTWAIT | MSG_NOSIGNAL);
      }
  });
}

}  // namespace platform::sound_card
