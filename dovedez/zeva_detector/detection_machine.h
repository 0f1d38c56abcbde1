// Recognises the accessory among the I/O port's events: five pulses in a fixed rhythm, after a second of quiet.
// It only computes, from the lines that vazuzedod prints.
#pragma once

#include <array>
#include <string_view>

#include "dovedez/runtime.h"

namespace dovedez::zeva_detector {

class DetectionMachine {
 public:
  explicit DetectionMachine(Clock::Steady now) : last_arrival_(now) {}

  // A line that isn't the one awaited is passed over, also the beginning of another event.
  void step(std::string_view line, Clock::Steady now);
  bool inside_event() const { return state_ != DetectionState::WaitForEvent; }
  void drop_event() { state_ = DetectionState::WaitForEvent; }

  // Whether the last ten edges are the signature, but for one at most. Each edge is news once: the accessory that sent
  // old ones may be gone.
  bool verify_signal();

 private:
  enum class DetectionState : std::uint8_t { WaitForEvent, ReadEventTime, ReadEventState, ReadEventEnd };
  struct SignalDezu {
    double time = 0;  // seconds, as printed
    bool level = false;
    Clock::Steady::duration gap{};  // since the edge before it arrived
  };
  void read_time(std::string_view line);
  void read_level(std::string_view rest);

  DetectionState state_ = DetectionState::WaitForEvent;
  SignalDezu event_;
  std::array<SignalDezu, 10> edges_;  // the oldest first
  bool unverified_ = false;           // there is a new one
  Clock::Steady last_arrival_;
};

}  // namespace dovedez::zeva_detector
