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

#include "platform/sound_card/control.h"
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

std::string text(const char* variable) {
  const char* const value = std::getenv(variable);
  return value ? value : "";
}

// At every opening, so that a test can change them in its own process.
Switches read_switches() {
  return {number("SOUND_CARD_SPEED", 1), static_cast<unsigned>(number("SOUND_CARD_CHANNELS", 2)),
          static_cast<std::uint64_t>(number("SOUND_CARD_STARVE", 0)),
          static_cast<std::uint64_t>(number("SOUND_CARD_PULL", 0))};
}

class Card {
 public:
  int open_control(unsigned card, int flags) {
    if (card > loopback_card) return fail(ENOENT);
    const auto control = std::make_shared<Control>(card, text("SOUND_CARD_DIR"), flags);
    std::lock_guard lock(mutex_);
    if (control->descriptor() >= 0) controls_[control->descriptor()] = control;
    return control->descriptor();
  }

  int open_pcm(unsigned card, unsigned device, bool capture, int flags) {
    std::shared_ptr<Pcm> pcm;  // ends without the lock: it closes files, which comes back here
    std::lock_guard lock(mutex_);
    if (busy_opens_ < number("SOUND_CARD_BUSY", 0)) {
      ++busy_opens_;
      return fail(EBUSY);
    }
    const unsigned subdevice = granted_subdevice();
    for (const auto& [descriptor, open] : pcms_) {
      if (open->occupies(card, subdevice, capture)) return fail(EBUSY);
    }
    const int event_flags = (flags & O_CLOEXEC ? EFD_CLOEXEC : 0) | (flags & O_NONBLOCK ? EFD_NONBLOCK : 0);
    const int descriptor = eventfd(0, event_flags);
    if (descriptor < 0) return -1;
    const std::string folder = text("SOUND_CARD_DIR");
    const bool loopback = card == loopback_card;
    const std::string heard = loopback ? Recording::path_of(folder, subdevice) : text("SOUND_CARD_MICROPHONE");
    pcm = std::make_shared<Pcm>(descriptor, card, device, subdevice, read_switches(),
                                capture ? std::make_unique<Capture>(heard, loopback) : nullptr);
    if (!capture && !pcm->recording().open(folder, subdevice)) {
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
    std::unique_lock lock(mutex_);
    const std::shared_ptr<Control> control = controls_.contains(descriptor) ? controls_[descriptor] : nullptr;
    const std::shared_ptr<Pcm> pcm = pcms_.contains(descriptor) ? pcms_[descriptor] : nullptr;
    lock.unlock();
    if (!control && !pcm) return std::nullopt;
    const int result = control ? control->ioctl(request, argument) : pcm->ioctl(request, argument);
    return result < 0 ? fail(-result) : result;
  }

  void forget(int descriptor) {
    std::unique_lock lock(mutex_);
    const auto control = controls_.extract(descriptor);
    const auto pcm = pcms_.extract(descriptor);
    lock.unlock();  // as above
  }

 private:
  static int fail(int error) {
    errno = error;
    return -1;
  }

  unsigned granted_subdevice() const {
    const double forced = number("SOUND_CARD_SUBDEVICE", -1);
    if (forced >= 0) return static_cast<unsigned>(forced);
    for (const auto& [descriptor, control] : controls_) {
      if (control->preferred_subdevice() >= 0) return control->preferred_subdevice();
    }
    return 0;
  }

  int busy_opens_ = 0;

  std::mutex mutex_;
  std::map<int, std::shared_ptr<Control>> controls_;
  std::map<int, std::shared_ptr<Pcm>> pcms_;
};

Card& card() {
  static Card& instance = *new Card;  // lives on while other libraries close their files at exit
  return instance;
}

int open(const char* path, int flags, mode_t mode) {
  unsigned number = 0, device = 0;
  char end = 0;
  if (std::sscanf(path, "/dev/snd/controlC%2u%c", &number, &end) == 1) return card().open_control(number, flags);
  if (std::sscanf(path, "/dev/snd/pcmC%2uD%2u%c", &number, &device, &end) == 3 && (end == 'p' || end == 'c')) {
    return card().open_pcm(number, device, end == 'c', flags);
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

// What a program with checked library calls has in the place of open without a mode.
EXPORTED int __open_2(const char* path, int flags) { return platform::sound_card::open(path, flags, 0); }
EXPORTED int __open64_2(const char* path, int flags) { return platform::sound_card::open(path, flags, 0); }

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
