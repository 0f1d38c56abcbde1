// The device's events, as the outside program vazuzedod prints them.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "audio_common/clock.h"
#include "audio_common/task.h"

namespace audio_common {

inline constexpr std::string_view device_event_begin = "---- Event ------------------------";
inline constexpr std::string_view device_event_end = "-----------------------------------";

// What one event says: "DiskStatus" is "OK". The line "Timestamp: ..." stands under "Timestamp" with its last word.
using DeviceEvent = std::map<std::string, std::string, std::less<>>;

// Puts the printed lines together. A plain value for one thread.
class DeviceEventParser {
 public:
  // One line without its end; gives the event that the line completed. Foreign lines are ignored.
  std::optional<DeviceEvent> line(std::string_view line);

 private:
  std::optional<DeviceEvent> open_;
};

class ChildProcess;

// Runs the program and follows its output. When it ends it is reaped and started again, after a pause
// that grows from 1 to 64 s while it keeps failing. Owned by one task of the loop.
class DeviceEventLines {
 public:
  // The arguments select the events: {"-r", "EventName=StorageStatus", "DiskID=SD_DISK"}. Its log lines
  // go to the target.
  DeviceEventLines(std::vector<std::string> arguments, std::string_view log_target, Clock& clock = system_clock());
  ~DeviceEventLines();  // ends the program

  // The next line; starts the program when it doesn't run. Lines wait in the pipe between the calls. Empty once
  // for each end of the program: an event that was half read stays so.
  Task<std::optional<std::string>> next();

 private:
  std::vector<std::string> words_;
  std::string log_target_;
  Clock& clock_;
  std::chrono::seconds pause_{1};
  bool failed_ = false;  // the next start follows the pause
  std::unique_ptr<ChildProcess> process_;
};

// The same as whole events.
class DeviceEvents {
 public:
  DeviceEvents(std::vector<std::string> arguments, std::string_view log_target, Clock& clock = system_clock())
      : lines_(std::move(arguments), log_target, clock) {}
  Task<DeviceEvent> next();

 private:
  DeviceEventLines lines_;
  DeviceEventParser parser_;
};

}  // namespace audio_common
