// The accessory's application in software, on the other end of a serial link. It has no bootloader.
#pragma once

#include <functional>

#include "dovedez/buttons.h"
#include "dovedez/requests.h"
#include "dovedez/utils/serial_link.h"

namespace dovedez::emulator {

using LedFieldReceiver = Broadcast<std::uint32_t>::Receiver;

struct Subscribe : Asks<LedFieldReceiver> {};
struct Click {
  Button button;
};
struct QueryLedField : Asks<std::uint32_t> {};
using EmulatorRequest = std::variant<Subscribe, Click, QueryLedField>;

class EmulatorHandle {
 public:
  explicit EmulatorHandle(Channel<EmulatorRequest>& queue) : queue_(&queue) {}

  Task<LedFieldReceiver> subscribe() const;  // to every LED field that is set
  Task<> click(Button button) const;
  Task<std::uint32_t> led_field() const;

 private:
  Channel<EmulatorRequest>* queue_;
};

// `interrupt` is called after each click, in place of the accessory's line.
EmulatorHandle start(Runtime& runtime, utils::SerialLink serial, std::function<void()> interrupt);

// Clicks some button every two seconds.
Task<> automaton_task(Clock& clock, EmulatorHandle emulator);

}  // namespace dovedez::emulator
