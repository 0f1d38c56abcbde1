// How the program's tasks reach the Com interface: clicks go in, and the LEDs that callers ask for come out.
#pragma once

#include "dovedez/buttons.h"
#include "dovedez/requests.h"

namespace dovedez::dbus::com {

namespace led_change {
struct Channel {
  std::uint8_t number;  // 0: none
};
struct Mute {
  bool lit;
};
}  // namespace led_change
using LedChange = std::variant<led_change::Channel, led_change::Mute>;
using LedReceiver = Broadcast<LedChange>::Receiver;

struct SingleClickedButton {
  Button button;
};
struct Subscribe : Asks<LedReceiver> {};
using ComRequest = std::variant<SingleClickedButton, Subscribe>;

class ComHandle {
 public:
  explicit ComHandle(Channel<ComRequest>& queue) : queue_(&queue) {}

  Task<> single_clicked_button(Button button) const { return tell(*queue_, SingleClickedButton{button}); }
  // The receiver begins with the present state.
  Task<LedReceiver> subscribe_led_changes() const { return ask<Subscribe>(*queue_); }

 private:
  Channel<ComRequest>* queue_;
};

}  // namespace dovedez::dbus::com
