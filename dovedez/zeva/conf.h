// The two configuration files. Both personalities and the device's services share them, so each is read anew at
// every use and replaced as one step. Failures are logged here.
#pragma once

#include "dovedez/runtime.h"
#include "dovedez/zeva/settings.h"

namespace dovedez::zeva {

// When this file changes, the device reconfigures the port and starts or stops the units.
struct ZevaSystemConf {
  ControlMode mode = ControlMode::off;

  static std::optional<ControlMode> load();
  static Task<bool> store(ControlMode mode);
};

struct ZevaUserConf {
  DeviceLock device_lock;

  static std::optional<DeviceLock> load();
  static Task<bool> store(DeviceLock lock);
};

// The lock's settings each time that the user's file has been replaced. Who also needs the present ones loads them
// after this call, and so misses nothing.
Channel<DeviceLock>& watch_user_conf(Runtime& runtime);

}  // namespace dovedez::zeva
