#include "dovedez/client/clicks.h"

#include <algorithm>

namespace dovedez::client {

namespace {

constexpr std::uint32_t bounce_time = 250;
constexpr std::uint32_t gesture_time = 100;

std::uint32_t apart(std::uint32_t a, std::uint32_t b) { return a > b ? a - b : b - a; }

}  // namespace

std::string AccessoryEvent::debug_text() const {
  if (is_click()) return fmt::format("SingleClickedButton({})", row_of(button).log_name);
  return kind == Kind::Locked ? "Locked" : "Unlocked";
}

void ClickFilter::configure(zeva::DeviceLock lock) {
  state_ = lock.enabled ? DeviceLockState::Locked : DeviceLockState::Disabled;
  lock_timeout_ = std::chrono::seconds(lock.timeout_secs);
  locks_at_ = never;
}

// Volume up and volume down together.
bool ClickFilter::completes_gesture(Click click) {
  if (click.button != Button::VolUp && click.button != Button::VolDown) return false;
  (click.button == Button::VolUp ? last_up_ : last_down_) = click.time;
  if (!last_up_ || !last_down_ || apart(*last_up_, *last_down_) > gesture_time) return false;
  last_up_ = last_down_ = std::nullopt;
  return true;
}

std::vector<AccessoryEvent> ClickFilter::events_of(std::vector<Click> clicks, Clock::Steady now) {
  using Kind = AccessoryEvent::Kind;
  if (clicks.empty()) return {};
  if (now >= locks_at_) {
    state_ = DeviceLockState::Locked;
    locks_at_ = never;
  }

  std::vector<AccessoryEvent> events;
  std::ranges::sort(clicks, {}, &Click::time);
  for (const Click click : clicks) {
    if (state_ == DeviceLockState::Locked && completes_gesture(click)) {
      state_ = DeviceLockState::Unlocked;
      events.push_back({Kind::Unlocked});
    }
    if (apart(click.time, last_counted_.value_or(0)) <= bounce_time) continue;
    last_counted_ = click.time;
    events.push_back({state_ == DeviceLockState::Locked ? Kind::Locked : Kind::SingleClickedButton, click.button});
  }
  if (state_ == DeviceLockState::Unlocked && last_counted_) locks_at_ = now + lock_timeout_;
  return events;
}

}  // namespace dovedez::client
