// The rules for changing the lock and the port's mode, which the Control and the device configuration interface share.
#pragma once

#include "dovedez/zeva_detector/detector.h"

namespace dovedez::dbus {

enum class LockRefusal : std::uint8_t { unreadable, unwritable, bad_timeout };
const char* text_of(LockRefusal refusal);

// One for the process: a change reads the user's file and stores it again, and none may come in between.
// What is stored already isn't written again, and is accepted whatever it is.
class LockSettings {
 public:
  using Result = std::expected<void, LockRefusal>;

  explicit LockSettings(const asio::any_io_executor& executor) : turn_(executor) {}
  Task<Result> set_enabled(bool enabled) { return change(enabled, std::nullopt); }
  Task<Result> set_timeout(std::uint64_t seconds) { return change(std::nullopt, seconds); }

 private:
  Task<Result> change(std::optional<bool> enabled, std::optional<std::uint64_t> seconds);

  audio_common::Mutex turn_;
};

// While the loopback flag is set, "on" means the emulator. The error is the detector's text.
Task<std::expected<void, std::string>> switch_mode(zeva_detector::DetectorHandle detector, zeva::ControlMode mode);

}  // namespace dovedez::dbus
