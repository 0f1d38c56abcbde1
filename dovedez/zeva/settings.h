// The two things that can be set: what the I/O port is used for, and the lock of the accessory's buttons.
#pragma once

#include <cstdint>

namespace dovedez::zeva {

enum class ControlMode : std::uint8_t { on, off, prod_test, loopback };

// Whether the port is the accessory's.
constexpr bool is_enabled(ControlMode mode) { return mode == ControlMode::on || mode == ControlMode::loopback; }

// A fresh one is what holds while the user's file can't be read.
struct DeviceLock {
  bool enabled = false;
  std::uint32_t timeout_secs = 30;

  bool operator==(const DeviceLock&) const = default;
};

}  // namespace dovedez::zeva
