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

// Runs the program and follows its output. When it ends it is reaped and started again, after a pause
// that grows from 1 to 64 s while it keeps failing. Owned by one task of the loop.
class DeviceEvents {
 public:
  // The arguments select the events: {"-r", "EventName=StorageStatus", "DiskID=SD_DISK"}. Its log lines
  // go to the target.
  DeviceEvents(std::vector<std::string> arguments, std::string_view log_target, Clock& clock = system_clock());
  DeviceEvents(const DeviceEvents&) = delete;
  ~DeviceEvents();  // ends the program

  // The next event; starts the program when it doesn't run. Events wait in the pipe between the calls.
  Task<DeviceEvent> next();

 private:
  struct Process;
  int start(const asio::any_io_executor& executor);  // gives an errno value
  Task<> pause();

  std::vector<std::string> arguments_;
  std::string log_target_;
  Clock& clock_;
  std::chrono::seconds pause_{1};
  std::unique_ptr<Process> process_;
  DeviceEventParser parser_;
};

}  // namespace audio_common
