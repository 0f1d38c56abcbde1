// com.dizo.DeviceConfig1: the accessory's settings as one unit of the device's configuration service, which reads and
// sets them as JSON and is told of every change. Only the bus's policy stands before it.
#pragma once

#include "dovedez/bus_binding/object.h"
#include "dovedez/dbus/settings.h"

namespace dovedez::dbus::device_config {

inline constexpr std::string_view log_target = "dovedez::dbus::device_config";
inline constexpr std::string_view unit_id = "io-port-accessory-mode";
inline constexpr std::string_view unit_version = "0";

class DeviceConfigInterface {
 public:
  // Kept up to date by the notifier.
  struct Status {
    bool connected = false;  // the client talks to an accessory
    bool enabled = false;    // the port is the accessory's
  };

  DeviceConfigInterface(bus_binding::Connection& connection, zeva_detector::DetectorHandle detector,
                        LockSettings& lock_settings, bool enabled);

  bus_binding::Object& object() { return object_; }
  Status& status() { return status_; }

 private:
  struct Refusal {
    int code;
    std::string_view message;
  };
  using Response = std::expected<std::string, Refusal>;
  using Operation = Task<Response> (DeviceConfigInterface::*)(std::string_view path, std::string_view request);

  bus_binding::Interface interface();
  Task<bus_binding::Result<bus_binding::Values>> answer(Operation operation, const bus_binding::Values& in);
  Task<Response> get(std::string_view path, std::string_view request);
  Task<Response> set(std::string_view path, std::string_view request);
  Task<Response> set_enabled(bool enabled);
  Task<Response> change_lock(Task<LockSettings::Result> change);

  zeva_detector::DetectorHandle detector_;
  LockSettings& lock_settings_;
  Status status_;
  bus_binding::Object object_;
};

}  // namespace dovedez::dbus::device_config
