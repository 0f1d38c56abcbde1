#include "gst/capbin/control_listener.h"

#include <algorithm>
#include <cstring>
#include <glib.h>
#include <map>
#include <mutex>
#include <sys/eventfd.h>
#include <vector>

#include "base/file_descriptor.h"
#include "glib_support/error.h"

namespace gst::capbin {

namespace {

// What the thread works with. It holds this itself, since the last watch may end on it.
class Cards {
 public:
  bool add(const ControlWatch* watch, const DeviceInfo& device, std::function<void()> on_event) {
    const std::lock_guard lock(mutex_);
    if (!controls_.contains(device.card)) {
      Control control = open_control(device.card);
      if (!control) return false;
      if (const int result = snd_ctl_subscribe_events(control.get(), 1); result < 0) {
        log_failure(fmt::format("snd_ctl_subscribe_events error: {}", snd_strerror(result)));
        return false;
      }
      controls_[device.card] = std::move(control);
      ::eventfd_write(wake_.get(), 1);
    }
    watchers_[watch] = {device, std::move(on_event)};
    return true;
  }

  void remove(const ControlWatch* watch) {
    const std::lock_guard lock(mutex_);
    watchers_.erase(watch);
  }

  void stop() {
    const std::lock_guard lock(mutex_);
    stopped_ = true;
    ::eventfd_write(wake_.get(), 1);
  }

  bool usable() const { return bool(wake_); }

  void run() {
    for (std::vector<pollfd> waits; !(waits = descriptors()).empty();) {
      if (::poll(waits.data(), waits.size(), -1) < 0 && errno != EINTR)
        log_failure(fmt::format("gst_poll error: {}", g_strerror(errno)));
      for (const auto& on_event : read_events()) on_event();
    }
  }

 private:
  struct Watcher {
    DeviceInfo device;
    std::function<void()> on_event;
  };

  // None once it is stopped.
  std::vector<pollfd> descriptors() {
    const std::lock_guard lock(mutex_);
    if (stopped_) return {};
    eventfd_t count;
    ::eventfd_read(wake_.get(), &count);
    std::vector<pollfd> waits{{wake_.get(), POLLIN}};
    for (const auto& [card, control] : controls_)
      snd_ctl_poll_descriptors(control.get(), &waits.emplace_back(pollfd{-1}), 1);
    return waits;
  }

  // Whom the events that have come concern. A card that fails has gone, and is no longer watched.
  std::vector<std::function<void()>> read_events() {
    const std::lock_guard lock(mutex_);
    std::vector<std::function<void()>> concerned;
    snd_ctl_event_t* event;
    snd_ctl_event_alloca(&event);
    std::erase_if(controls_, [&](const auto& card) {
      int result;
      while ((result = snd_ctl_read(card.second.get(), event)) > 0)
        for (const auto& [watch, watcher] : watchers_)
          if (watcher.device.card == card.first && watcher.device.device == snd_ctl_event_elem_get_device(event) &&
              watcher.device.subdevice == snd_ctl_event_elem_get_subdevice(event))
            concerned.push_back(watcher.on_event);
      if (result == 0 || result == -EAGAIN || result == -EINTR) return false;
      log_failure(fmt::format("alsa_ctl_thread_read_event: snd_ctl_read failed with: {}", snd_strerror(result)));
      return true;
    });
    return concerned;
  }

  const base::FileDescriptor wake_{::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
  std::mutex mutex_;
  bool stopped_ = false;
  std::map<std::string, Control> controls_;
  std::map<const ControlWatch*, Watcher> watchers_;
};

class Listener {
 public:
  // The one that runs, or a new one.
  static std::shared_ptr<Listener> get() {
    static std::mutex mutex;
    static std::weak_ptr<Listener> the_one_and_only;
    const std::lock_guard lock(mutex);
    std::shared_ptr<Listener> listener = the_one_and_only.lock();
    if (listener) return listener;
    listener = std::make_shared<Listener>();
    if (!listener->start()) return nullptr;
    the_one_and_only = listener;
    return listener;
  }

  ~Listener() {
    if (!thread_) return;
    cards->stop();
    if (thread_ == g_thread_self())
      g_thread_unref(thread_);
    else
      g_thread_join(thread_);
  }

  const std::shared_ptr<Cards> cards = std::make_shared<Cards>();

 private:
  bool start() {
    if (!cards->usable()) {
      log_failure(fmt::format("pipe failed to setup: {}", g_strerror(errno)));
      return false;
    }
    using Held = std::shared_ptr<Cards>;
    auto held = std::make_unique<Held>(cards);
    glib_support::ErrorOut error;
    thread_ = g_thread_try_new(
        "capbin-alsactl",
        [](void* given) noexcept -> void* {
          (*std::unique_ptr<Held>(static_cast<Held*>(given)))->run();
          return nullptr;
        },
        held.get(), error);
    if (thread_)
      held.release();
    else
      log_failure(fmt::format("could not create thread {}", error.message()));
    return thread_;
  }

  GThread* thread_ = nullptr;
};

}  // namespace

struct ControlWatch {
  std::shared_ptr<Listener> listener = Listener::get();
  ~ControlWatch() {
    if (listener) listener->cards->remove(this);
  }
};

std::shared_ptr<ControlWatch> watch_controls(const DeviceInfo& device, std::function<void()> on_event) {
  auto watch = std::make_shared<ControlWatch>();
  if (!watch->listener || !watch->listener->cards->add(watch.get(), device, std::move(on_event))) return nullptr;
  return watch;
}

}  // namespace gst::capbin
