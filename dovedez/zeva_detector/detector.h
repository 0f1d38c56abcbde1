// The task that owns the I/O port's mode, and looks for an accessory on the port while the mode is "off". It serves
// one request at a time: during a switch, which may take 100 s, all others wait.
#pragma once

#include <expected>

#include "dovedez/requests.h"
#include "dovedez/zeva/settings.h"

namespace dovedez::zeva_detector {

enum class DetectorEvent : std::uint8_t {
  Detected,  // the flag has changed, either way
  Enabled,
  Disabled,
};
using EventReceiver = Broadcast<DetectorEvent>::Receiver;

struct PortState {
  bool loopback = false;  // "on" is to mean the emulator
  zeva::ControlMode mode = zeva::ControlMode::off;
};

struct Subscribe : Asks<EventReceiver> {};
struct GetState : Asks<PortState> {};
struct SetState : Asks<std::expected<void, std::string>> {
  PortState state;
};
struct GetDetected : Asks<bool> {};
using DetectorRequest = std::variant<Subscribe, GetState, SetState, GetDetected>;

class DetectorHandle {
 public:
  explicit DetectorHandle(Channel<DetectorRequest>& queue) : queue_(&queue) {}

  Task<EventReceiver> subscribe() const;
  Task<PortState> request() const;
  // Ends when the device has reconfigured the port and the units have followed. A switch that they don't follow
  // in time stays made.
  Task<std::expected<void, std::string>> set_enabled(PortState state) const;
  Task<bool> state() const;  // whether an accessory is detected

 private:
  Channel<DetectorRequest>* queue_;
};

Task<DetectorHandle> start(Runtime& runtime);

}  // namespace dovedez::zeva_detector
