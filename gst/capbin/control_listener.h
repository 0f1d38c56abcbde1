// The process's one thread for the control events of every card that a capture bin has a loopback on. It runs while
// anybody watches, and waits on the cards' descriptors: the host's signals are left alone.
#pragma once

#include <functional>
#include <memory>

#include "gst/capbin/alsa_device.h"

namespace gst::capbin {

// A watch ends with its last owner, on any thread, also inside its own function. That function is called on the
// listener's thread, without a lock, and may still be called once while the watch ends on another one.
struct ControlWatch;

// None after a failure, which is logged.
std::shared_ptr<ControlWatch> watch_controls(const DeviceInfo& device, std::function<void()> on_event);

}  // namespace gst::capbin
