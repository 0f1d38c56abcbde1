// sd-bus's and sd-event's things as values that let go of them by themselves. Fill one with `base::out`.
#pragma once

#include <systemd/sd-bus.h>
#include <systemd/sd-event.h>

#include "base/c_function.h"
#include "base/owned.h"

namespace sd_bus_support {

using Bus = base::Owned<sd_bus, sd_bus_flush_close_unref>;  // what was sent leaves before it closes
using Message = base::Owned<sd_bus_message, sd_bus_message_unref>;
using Slot = base::Owned<sd_bus_slot, sd_bus_slot_unref>;  // an object, a match or a call under way
using EventLoop = base::Owned<sd_event, sd_event_unref>;
using EventSource = base::Owned<sd_event_source, sd_event_source_disable_unref>;

// `int Class::member(sd_bus_message*)` as sd-bus's callback, whose user data is the object.
template <auto member>
int message_handler(sd_bus_message* message, void* self, sd_bus_error*) noexcept {
  return base::c_function<member>(self, message);
}

// The error parameter of one call.
class ErrorOut {
 public:
  ErrorOut() = default;
  ErrorOut(const ErrorOut&) = delete;
  ~ErrorOut() { sd_bus_error_free(&error_); }

  operator sd_bus_error*() {
    sd_bus_error_free(&error_);
    return &error_;
  }
  const char* name() const { return error_.name ? error_.name : ""; }
  const char* message() const { return error_.message ? error_.message : ""; }

 private:
  sd_bus_error error_{};
};

}  // namespace sd_bus_support
