#include "dovedez/zeva_detector/detection_machine.h"

#include <algorithm>
#include <charconv>

#include "audio_common/device_events.h"
#include "base/text.h"

namespace dovedez::zeva_detector {

namespace {

constexpr std::string_view log_target = "dovedez::zeva_detector::detection_machine";
constexpr std::string_view time_line = "Timestamp:";
constexpr std::string_view level_line = "[state (Active) = '";

// Seconds after the first rise; rises and falls take turns.
constexpr double signature[] = {0.0, 0.1263, 0.25, 0.3765, 0.5, 0.6265, 0.75, 0.8765, 1.0, 1.1263};
constexpr double tolerance = 0.01;
constexpr auto minimum_gap = 1s;

}  // namespace

void DetectionMachine::step(std::string_view line, Clock::Steady now) {
  using enum DetectionState;
  if (state_ == WaitForEvent && line == audio_common::device_event_begin) {
    state_ = ReadEventTime;
  } else if (state_ == ReadEventTime && line.starts_with(time_line)) {
    read_time(base::trimmed(line));
  } else if (state_ == ReadEventState && line.starts_with(level_line)) {
    read_level(line.substr(level_line.size()));
  } else if (state_ == ReadEventEnd && line == audio_common::device_event_end) {
    event_.gap = now - std::exchange(last_arrival_, now);
    *std::shift_left(edges_.begin(), edges_.end(), 1) = event_;
    unverified_ = true;
    state_ = WaitForEvent;
  }
}

void DetectionMachine::read_time(std::string_view line) {
  const std::string_view word = line.substr(line.find_last_of(" \t\f\r") + 1);  // npos + 1 is 0
  const auto [end, error] = std::from_chars(word.begin(), word.end(), event_.time);
  if (error == std::errc() && end == word.end())
    state_ = DetectionState::ReadEventState;
  else
    log::warn(log_target, "Could not parse timestamp from port event");
}

void DetectionMachine::read_level(std::string_view rest) {
  event_.level = rest.starts_with('1');
  if (event_.level || rest.starts_with('0'))
    state_ = DetectionState::ReadEventEnd;
  else
    log::warn(log_target, "Could not parse state from port event");
}

bool DetectionMachine::verify_signal() {
  const SignalDezu& oldest = edges_.front();
  if (!std::exchange(unverified_, false) || oldest.gap < minimum_gap) return false;
  int mismatches = 0;
  for (std::size_t i = 0; i < edges_.size(); ++i) {
    const double time = edges_[i].time - oldest.time;
    const bool in_window = time >= signature[i] - tolerance && time <= signature[i] + tolerance;
    if (!in_window || edges_[i].level != (i % 2 == 0)) ++mismatches;
  }
  return mismatches < 2;
}

}  // namespace dovedez::zeva_detector
