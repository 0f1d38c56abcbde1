// From the clicks that the accessory reports to events: debouncing, and the lock of the buttons. It only computes.
#pragma once

#include <string>
#include <vector>

#include "dovedez/buttons.h"
#include "dovedez/runtime.h"
#include "dovedez/zeva/settings.h"

namespace dovedez::client {

struct AccessoryEvent {
  enum class Kind : std::uint8_t { SingleClickedButton, Locked, Unlocked } kind;
  Button button{};  // of a click

  bool is_click() const { return kind == Kind::SingleClickedButton; }
  std::string debug_text() const;
};
using EventReceiver = Broadcast<AccessoryEvent>::Receiver;

struct Click {
  Button button;
  std::uint32_t time;  // milliseconds on the accessory's clock
};

class ClickFilter {
 public:
  explicit ClickFilter(zeva::DeviceLock lock) { configure(lock); }

  void configure(zeva::DeviceLock lock);  // an enabled lock closes at once
  // The clicks of one answer, in any order.
  std::vector<AccessoryEvent> events_of(std::vector<Click> clicks, Clock::Steady now);

 private:
  enum class DeviceLockState : std::uint8_t { Unlocked, Locked, Disabled };
  bool completes_gesture(Click click);

  DeviceLockState state_;
  std::chrono::seconds lock_timeout_;
  // Closing tells nobody, so it needs no timer: the next click looks at the time.
  Clock::Steady locks_at_ = never;
  std::optional<std::uint32_t> last_counted_, last_up_, last_down_;
};

}  // namespace dovedez::client
