// Preloaded: takes the program's calls for /dev/snd and passes on all others.
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <dlfcn.h>
#include <fcntl.h>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stdarg.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include "platform/sound_card/pcm.h"

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace platform::sound_card {

namespace {

// Looked up at their first use: other libraries open files before this one is set up.
template <class F>
F* next(const char* name) {
  return reinterpret_cast<F*>(dlsym(RTLD_NEXT, name));
}
int real_open(const char* path, int flags, mode_t mode) {
  static auto* const function = next<int(const char*, int, ...)>("open");
  return function(path, flags, mode);
}
int real_close(int descriptor) {
  static auto* const function = next<int(int)>("close");
  return function(descriptor);
}
int real_ioctl(int descriptor, unsigned long request, void* argument) {
  static auto* const function = next<int(int, unsigned long, ...)>("ioctl");
  return function(descriptor, request, argument);
}

double number(const char* variable, double otherwise) {
  const char* text = std::getenv(variable);
  return text ? std::atof(text) : otherwise;
}

// At every opening, so that a test can change them in its own process.
Switches read_switches() {
  return {number("SOUND_CARD_SPEED", 1), static_cast<unsigned>(number("SOUND_CARD_CHANNELS", 2)),
          static_cast<std::uint64_t>(number("SOUND_CARD_STARVE", 0)),
          static_cast<std::uint64_t>(number("SOUND_CARD_PULL", 0))};
}

class Card {
 public:
  int open_control() {
    std::lock_guard lock(mutex_);
    const int descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    controls_[descriptor] = std::nullopt;
    return descriptor;
  }

  int open_pcm(unsigned card, unsigned device, int flags) {
    std::shared_ptr<Pcm> pcm;  // ends without the lock: it closes files, which comes back here
    std::lock_guard lock(mutex_);
    if (busy_opens_ < number("SOUND_CARD_BUSY", 0)) {
      ++busy_opens_;
      return fail(EBUSY);
    }
    const unsigned subdevice = granted_subdevice();
    for (const auto& [descriptor, open] : pcms_) {
      if (open->subdevice() == subdevice) return fail(EBUSY);
    }
    const int event_flags = (flags & O_CLOEXEC ? EFD_CLOEXEC : 0) | (flags & O_NONBLOCK ? EFD_NONBLOCK : 0);
    const int descriptor = eventfd(0, event_flags);
    if (descriptor < 0) return -1;
    pcm = std::make_shared<Pcm>(descriptor, card, device, subdevice, read_switches());
    const char* folder = std::getenv("SOUND_CARD_DIR");
    if (!pcm->recording().open(folder ? folder : "", subdevice)) {
      real_close(descriptor);
      return fail(EBUSY);
    }
    pcms_[descriptor] = std::move(pcm);
    return descriptor;
  }

  // Empty when the descriptor is none of the card's, or the kernel answers the request for every file alike:
  // FIONBIO, without which nobody could wait for a device.
  std::optional<int> ioctl(int descriptor, unsigned long request, void* argument) {
    if (_IOC_TYPE(request) != 'A' && _IOC_TYPE(request) != 'U') return std::nullopt;
    std::shared_ptr<Pcm> pcm;
    {
      std::lock_guard lock(mutex_);
      if (const auto control = controls_.find(descriptor); control != controls_.end()) {
        if (request != SNDRV_CTL_IOCTL_PCM_PREFER_SUBDEVICE) return fail(ENOTTY);
        control->second = *static_cast<unsigned*>(argument);
        return 0;
      }
      const auto found = pcms_.find(descriptor);
      if (found == pcms_.end()) return std::nullopt;
      pcm = found->second;
    }
    const int result = pcm->ioctl(request, argument);
    return result < 0 ? fail(-result) : result;
  }

  void forget(int descriptor) {
    std::shared_ptr<Pcm> pcm;  // as above
    std::lock_guard lock(mutex_);
    controls_.erase(descriptor);
    if (const auto found = pcms_.find(descriptor); found != pcms_.end()) {
      pcm = std::move(found->second);
      pcms_.erase(found);
    }
  }

 private:
  static int fail(int error) {
    errno = error;
    return -1;
  }

  unsigned granted_subdevice() const {
    const double forced = number("SOUND_CARD_SUBDEVICE", -1);
    if (forced >= 0) return static_cast<unsigned>(forced);
    for (const auto& [descriptor, preferred] : controls_) {
      if (preferred) return *preferred;
    }
    return 0;
  }

  int busy_opens_ = 0;

  std::mutex mutex_;
  std::map<int, std::optional<unsigned>> controls_;  // with the preferred subdevice
  std::map<int, std::shared_ptr<Pcm>> pcms_;
};

Card& card() {
  static Card& instance = *new Card;  // lives on while other libraries close their files at exit
  return instance;
}

int open(const char* path, int flags, mode_t mode) {
  unsigned number = 0, device = 0;
  char end = 0;
  if (std::sscanf(path, "/dev/snd/controlC%2u%c", &number, &end) == 1) return card().open_control();
  if (std::sscanf(path, "/dev/snd/pcmC%2uD%2u%c", &number, &device, &end) == 3 && end == 'p') {
    return card().open_pcm(number, device, flags);
  }
  return real_open(path, flags, mode);
}

mode_t mode_argument(int flags, va_list arguments) {
  return flags & (O_CREAT | O_TMPFILE) ? va_arg(arguments, mode_t) : 0;
}

}  // namespace

}  // namespace platform::sound_card

EXPORTED int open(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = platform::sound_card::mode_argument(flags, arguments);
  va_end(arguments);
  return platform::sound_card::open(path, flags, mode);
}

EXPORTED int open64(const char* path, int flags, ...) {
  va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = platform::sound_card::mode_argument(flags, arguments);
  va_end(arguments);
  return platform::sound_card::open(path, flags, mode);
}

EXPORTED int ioctl(int descriptor, unsigned long request, ...) noexcept {
  va_list arguments;
  va_start(arguments, request);
  void* argument = va_arg(arguments, void*);
  va_end(arguments);
  const auto result = platform::sound_card::card().ioctl(descriptor, request, argument);
  return result ? *result : platform::sound_card::real_ioctl(descriptor, request, argument);
}

EXPORTED int close(int descriptor) {
  platform::sound_card::card().forget(descriptor);
  return platform::sound_card::real_close(descriptor);
}
