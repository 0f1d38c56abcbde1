#include "dovedez/blinkenlights/led_task.h"

namespace dovedez::blinkenlights {

namespace {

using client::AccessoryEvent;
using dbus::com::LedChange;
using enum Button;

constexpr auto usual_hold = 5s;
constexpr auto blink = 250ms;
constexpr LedSet volume_leds{VolUp, VolDown};

// 0 is none.
void select_channel(LedSet& leds, unsigned number) {
  leds.set(Ch1, number == 1);
  leds.set(Ch2, number == 2);
  leds.set(Ch3, number >= 3);
}

class LedTask {
 public:
  LedTask(Runtime& runtime, client::ClientHandle client, dbus::com::LedReceiver changes)
      : clock_(runtime.clock()), client_(client), wakeup_(runtime.executor()), changes_(std::move(changes)) {}

  Task<> led_task() {
    client::EventReceiver events = co_await client_.get_event_stream();
    events.wakes(wakeup_);
    changes_.wakes(wakeup_);
    for (;;) {
      const auto change = changes_.try_next();
      if (change) apply(*change);
      const bool restoring = change || clock_.steady() >= restore_at_;
      if (restoring) co_await restore();
      if (const auto event = events.try_next())
        co_await give_feedback(*event);
      else if (!restoring)
        co_await clock_.wait_until(restore_at_, wakeup_);
    }
  }

  Task<> auto_toggle_task() {
    client::EventReceiver events = co_await client_.get_event_stream();
    for (;;) {
      const auto event = co_await events.next();
      if (!event) co_return;
      if (event->is_click()) shown_.flip(event->button);
      co_await send();
    }
  }

 private:
  void apply(const LedChange& change) {
    if (const auto* mute = std::get_if<dbus::com::led_change::Mute>(&change))
      desired_.set(Mute, mute->lit);
    else
      select_channel(desired_, std::get<dbus::com::led_change::Channel>(change).number);
  }

  // A failure is made good by the next change, which sends all six again.
  Task<client::Result<>> send() { return client_.set_leds(shown_); }

  Task<> restore() {
    if (std::exchange(shown_, desired_) != desired_) co_await send();
    restore_at_ = never;
    hold_ = usual_hold;
  }

  Task<> give_feedback(AccessoryEvent event) {
    if (event.kind == AccessoryEvent::Kind::Locked) {
      shown_ = volume_leds;
      co_await send();
      hold_ = 750ms;
    } else if (event.kind == AccessoryEvent::Kind::Unlocked) {
      co_await show_unlocking();
      hold_ = blink;
    } else if (event.button == VolUp || event.button == VolDown) {
      co_await blink_volume(event.button);
      hold_ = usual_hold;
    } else if (event.button == Mute) {
      shown_.flip(Mute);
    } else {
      select_channel(shown_, unsigned(event.button) - unsigned(Ch1) + 1);
    }
    co_await send();
    restore_at_ = clock_.steady() + hold_;
  }

  Task<> show_unlocking() {
    co_await clock_.sleep(2 * blink);
    shown_ = LedSet();
    co_await send();
    co_await clock_.sleep(blink);
    shown_ = volume_leds;
    co_await send();
  }

  Task<> blink_volume(Button button) {
    shown_.set(button, true);
    shown_.set(Mute, false);
    co_await send();
    co_await clock_.sleep(blink);
    shown_.set(VolUp, false);
    shown_.set(VolDown, false);
  }

  Clock& clock_;
  client::ClientHandle client_;
  Wakeup wakeup_;
  dbus::com::LedReceiver changes_;
  LedSet desired_, shown_;
  std::chrono::milliseconds hold_ = usual_hold;  // of the feedback, before the desired set returns
  Clock::Steady restore_at_ = never;
};

}  // namespace

Task<> spawn_led_task(Runtime& runtime, dbus::com::ComHandle com, client::ClientHandle client, bool auto_toggle) {
  auto changes = co_await com.subscribe_led_changes();
  LedTask& task = runtime.make<LedTask>(runtime, client, std::move(changes));
  runtime.spawn(auto_toggle ? task.auto_toggle_task() : task.led_task());
}

}  // namespace dovedez::blinkenlights
