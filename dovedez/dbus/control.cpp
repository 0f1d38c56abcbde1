#include "dovedez/dbus/control.h"

#include "dovedez/zeva/conf.h"

namespace dovedez::dbus::control {

namespace {

using bus_binding::Result;
using bus_binding::Value;
using bus_binding::Values;
using zeva::ControlMode;
using zeva::DeviceLock;

constexpr std::string_view log_target = "dovedez::dbus::control";
constexpr const char* interface_name = "com.dizo.Zeva1.Control";

// By ControlMode. Towards callers the emulator is an accessory like any other.
constexpr std::string_view mode_texts[] = {"on", "off", "prod_test", "on"};

constexpr std::string_view detected_documentation =
    R"(true if a volume control button has been detected. This means there is likely
a volume control button connected. Changing the "Mode" property to "on" enables
further communication.

This is a indication but not a guarantee that a volume control button is actually connected to the I/O port.)";

constexpr std::string_view lock_enabled_documentation = R"(Automatic timebased locking.

If enabled, the volume controller will timeout after a period of time with no button presses.
After a timeout a "locked" mode is entered in which button presses are blocked.

To unlock the device, a user must press "Volume Up" and "Volume down" simultanously to make any
further adjustments.)";

constexpr std::string_view lock_timeout_documentation = R"(Timeout in seconds.

Must be one of 30, 120, 300, 600, 1800, 3600.

See "LockEnabled" for more information.)";

constexpr std::string_view loopback_documentation =
    "true if loopback mode should be used instead of a real accessory. For test purposes only.";

constexpr std::string_view mode_documentation = R"(Must be one of "on", "off", "prod_test"

When set to "on" the I/O port is released and reconfigured as a accessory port.
When set to "off" it is reconfigured back into a regular I/O port again.

Changes to this property will block until the I/O port has been reconfigured. This
will cause side effects which may cause I/O, virtual input and button related events to be emitted.
Any actions attached to these events may trigger.

Thus switching between "on" and "off" should be kept to a minimum and only be performed on active
input by an installer under controlled circumstances.

Any users of the I/O subsystem may be confused when it disappears or reappears.

After being set to "on", wait for com.dizo.Zeva1.Com to appear on the bus for further use
of the volume controller.

The following API specific D-Bus errors can be returned:)";

constexpr std::string_view supported_documentation = R"(true if volume controller is supported on this device.
If this return false, any other use of this interface will fail with errors.)";

std::unexpected<bus_binding::Error> not_supported() {
  return bus_binding::failure(SD_BUS_ERROR_NOT_SUPPORTED, "serial over I/O is not supported on this device");
}

std::unexpected<bus_binding::Error> failure(LockRefusal refusal) {
  return bus_binding::failure(refusal == LockRefusal::bad_timeout ? SD_BUS_ERROR_INVALID_ARGS : SD_BUS_ERROR_FAILED,
                              text_of(refusal));
}

Result<> outcome_of(const LockSettings::Result& changed) { return changed ? Result<>() : failure(changed.error()); }

Result<> outcome_of(const std::expected<void, std::string>& switched) {
  if (switched) return {};
  return bus_binding::failure(SD_BUS_ERROR_FAILED, "could not perform operation, " + switched.error());
}

template <auto setting>
Task<Result<Value>> stored() {
  const auto lock = zeva::ZevaUserConf::load();
  if (!lock) co_return failure(LockRefusal::unreadable);
  co_return Value((*lock).*setting);
}

Task<Result<Values>> as_method(Task<Result<>> change) {
  const Result<> changed = co_await std::move(change);
  if (!changed) co_return std::unexpected(changed.error());
  co_return Values();
}

}  // namespace

ControlInterface::ControlInterface(bus_binding::Connection& connection, zidid::Zidid& zidid,
                                   std::optional<zeva_detector::DetectorHandle> detector, LockSettings& lock_settings)
    : runtime_(connection.runtime()),
      detector_(detector),
      lock_settings_(lock_settings),
      wakeup_(runtime_.executor()),
      changed_(runtime_.executor(), 8),
      object_(connection, interface(zidid)) {}

bus_binding::Interface ControlInterface::interface(zidid::Zidid& zidid) {
  const auto member = [this](auto function) { return std::bind_front(function, this); };
  const auto method = [this](auto setter) {
    return [this, setter](const Values& in) { return as_method((this->*setter)(in[0])); };
  };
  using Self = ControlInterface;
  return {
      .name = interface_name,
      .path = "/com/dizo/Zeva1/Control",
      .methods = {{.name = "SetMode",
                   .in = {{"mode", "s"}},
                   .run = method(&Self::set_mode_and_announce),
                   .documentation = R"(Changes the "Mode" property. See "Mode" for more information.)"},
                  {.name = "SetLockEnabled",
                   .in = {{"state", "b"}},
                   .run = method(&Self::set_lock_enabled),
                   .documentation = R"(Changes the "LockEnabled" property. See "LockEnabled" for more information.)"},
                  {.name = "SetLockTimeout",
                   .in = {{"secs", "u"}},
                   .run = method(&Self::set_lock_timeout),
                   .documentation = R"(Changes the "LockTimeout" property. See "LockTimeout" for more information.)"}},
      .properties = {{"Detected", "b", member(&Self::detected), nullptr, detected_documentation},
                     {"LockEnabled", "b", stored<&DeviceLock::enabled>, member(&Self::set_lock_enabled),
                      lock_enabled_documentation},
                     {"LockTimeout", "u", stored<&DeviceLock::timeout_secs>, member(&Self::set_lock_timeout),
                      lock_timeout_documentation},
                     {"Loopback", "b", member(&Self::loopback), member(&Self::set_loopback), loopback_documentation},
                     {"Mode", "s", member(&Self::mode), member(&Self::set_mode), mode_documentation},
                     {"Supported", "b", [this] { return bus_binding::at_once<Value>(detector_.has_value()); }, nullptr,
                      supported_documentation}},
      .guard = zidid.guard(interface_name, log_target),
  };
}

Task<zeva_detector::PortState> ControlInterface::port_state() {
  if (!detector_) co_return zeva_detector::PortState();
  co_return co_await detector_->request();
}

Task<Result<Value>> ControlInterface::mode() {
  const auto state = co_await port_state();
  co_return Value(std::string(mode_texts[std::size_t(state.mode)]));
}

Task<Result<Value>> ControlInterface::loopback() {
  const auto state = co_await port_state();
  co_return Value(state.loopback);
}

Task<Result<Value>> ControlInterface::detected() {
  bool detected = false;
  if (detector_) detected = co_await detector_->state();
  co_return Value(detected);
}

Task<Result<>> ControlInterface::set_mode(const Value& text) {
  if (!detector_) co_return not_supported();
  const auto* const found = std::ranges::find(mode_texts, std::get<std::string>(text));
  if (found == std::end(mode_texts)) co_return bus_binding::failure(SD_BUS_ERROR_FAILED, "Invalid string");
  const auto switched = co_await switch_mode(*detector_, ControlMode(found - mode_texts));
  co_return outcome_of(switched);
}

Task<Result<>> ControlInterface::set_mode_and_announce(const Value& text) {
  const Result<> switched = co_await set_mode(text);
  if (switched) co_await object_.announce("Mode", log_target);
  co_return switched;
}

Task<Result<>> ControlInterface::set_loopback(const Value& flag) {
  if (!detector_) co_return not_supported();
  auto state = co_await detector_->request();
  state.loopback = std::get<bool>(flag);
  const auto switched = co_await detector_->set_enabled(state);
  co_return outcome_of(switched);
}

Task<Result<>> ControlInterface::set_lock_enabled(const Value& flag) {
  const auto changed = co_await lock_settings_.set_enabled(std::get<bool>(flag));
  co_return outcome_of(changed);
}

Task<Result<>> ControlInterface::set_lock_timeout(const Value& seconds) {
  const auto changed = co_await lock_settings_.set_timeout(std::get<std::uint32_t>(seconds));
  co_return outcome_of(changed);
}

Task<> ControlInterface::service_task() {
  auto& lock_changes = zeva::watch_user_conf(runtime_);
  DeviceLock known = zeva::ZevaUserConf::load().value_or(DeviceLock());
  lock_changes.wakes(wakeup_);
  changed_.wakes(wakeup_);
  for (;;) {
    const auto lock = lock_changes.try_receive();
    if (lock) {
      if (lock->enabled != known.enabled) object_.announce("LockEnabled", lock->enabled, log_target);
      if (lock->timeout_secs != known.timeout_secs) object_.announce("LockTimeout", lock->timeout_secs, log_target);
      known = *lock;
    }
    if (const auto property = changed_.try_receive())
      co_await object_.announce(*property, log_target);
    else if (!lock)
      co_await wakeup_.wait();
  }
}

}  // namespace dovedez::dbus::control
