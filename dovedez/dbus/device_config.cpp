#include "dovedez/dbus/device_config.h"

#include "dovedez/zeva/conf.h"
#include "json/json.h"

namespace dovedez::dbus::device_config {

namespace {

constexpr const char* prod_full_name = "DIZO R2604 Volume Controller";

constexpr std::string_view get_documentation = R"(Get the status:
@id: Name of dovedez configuration unit.
@version: Version of dovedez configuration unit.
@path: Path to property
@request: A JSON object with optional fields.
@success: True if the method call was successful, false otherwise.
@response: If the method call was successful, a JSON formatted response,
           otherwise an error message in JSON format.)";

constexpr std::string_view set_documentation = R"(Set mode and devicelock parameters:
@id: Name of dovedez configuration unit.
@version: Version of dovedez configuration unit.
@path: Path to property (enabled, lock_enabled or lock_timeout)
@request: A JSON object with optional fields.
@success: True if the method call was successful, false otherwise.
@response: If the method call was successful, a JSON formatted response,
           otherwise an error message in JSON format.)";

struct DeviceConfigEnvelope {
  std::optional<json::Value> data;
};
constexpr auto describe(json::As<DeviceConfigEnvelope>) {
  return json::record("DeviceConfigEnvelope", json::open, json::member("data", &DeviceConfigEnvelope::data));
}

}  // namespace

DeviceConfigInterface::DeviceConfigInterface(bus_binding::Connection& connection,
                                             zeva_detector::DetectorHandle detector, LockSettings& lock_settings,
                                             bool enabled)
    : detector_(detector),
      lock_settings_(lock_settings),
      status_{.enabled = enabled},
      object_(connection, interface()) {}

bus_binding::Interface DeviceConfigInterface::interface() {
  const auto method = [this](const char* name, Operation operation, std::string_view documentation) {
    return bus_binding::Method{name,
                               {{"id", "s"}, {"version", "s"}, {"path", "s"}, {"request", "s"}},
                               {{"success", "b"}, {"response", "s"}},
                               [this, operation](const bus_binding::Values& in) { return answer(operation, in); },
                               documentation};
  };
  return {.name = "com.dizo.DeviceConfig1",
          .path = "/com/dizo/Zeva1/DeviceConfig",
          .methods = {method("Get", &DeviceConfigInterface::get, get_documentation),
                      method("Set", &DeviceConfigInterface::set, set_documentation)}};
}

Task<bus_binding::Result<bus_binding::Values>> DeviceConfigInterface::answer(Operation operation,
                                                                             const bus_binding::Values& in) {
  const auto text = [&in](std::size_t place) { return std::string_view(std::get<std::string>(in[place])); };
  Response response;
  if (text(0) != unit_id)
    response = std::unexpected(Refusal{14, "incorrect id for this service"});
  else if (text(1) != unit_version)
    response = std::unexpected(Refusal{15, "only version 0.1 supported"});
  else
    response = co_await (this->*operation)(text(2), text(3));

  bus_binding::Values out;
  out.emplace_back(response.has_value());
  out.emplace_back(
      response ? *response
               : fmt::format(R"({{"code": {}, "message": "{}"}})", response.error().code, response.error().message));
  co_return out;
}

// Only what the path needs is asked for.
Task<DeviceConfigInterface::Response> DeviceConfigInterface::get(std::string_view path, std::string_view) {
  json::Object status;
  if (path.empty() || path == "detected") {
    const bool detected = co_await detector_.state();
    status.set("detected", detected);
  }
  if (path.empty() || path == "lock_enabled" || path == "lock_timeout") {
    const auto lock = zeva::ZevaUserConf::load();
    if (!lock) co_return std::unexpected(Refusal{0, text_of(LockRefusal::unreadable)});
    status.set("lock_enabled", lock->enabled);
    status.set("lock_timeout", lock->timeout_secs);
  }
  status.set("connected", status_.connected);
  status.set("enabled", status_.enabled);
  status.set("prod_full_name", prod_full_name);

  if (!path.empty() && !status.contains(path)) co_return std::unexpected(Refusal{1, "invalid property"});
  const DeviceConfigEnvelope envelope{path.empty() ? json::Value(status) : status[path]};
  co_return json::compact(envelope);
}

Task<DeviceConfigInterface::Response> DeviceConfigInterface::set(std::string_view path, std::string_view request) {
  if (path != "enabled" && path != "lock_enabled" && path != "lock_timeout")
    co_return std::unexpected(Refusal{9, "set not supported"});
  const auto envelope = json::read<DeviceConfigEnvelope>(request);
  const json::Value value = envelope ? json::Value(envelope->data) : json::Value();

  if (path == "enabled" && value.boolean()) co_return co_await set_enabled(*value.boolean());
  if (path == "lock_enabled" && value.boolean())
    co_return co_await change_lock(lock_settings_.set_enabled(*value.boolean()));
  if (path != "lock_timeout" || !value.number()) co_return std::unexpected(Refusal{5, "invalid json"});
  const auto seconds = value.u64();
  if (!seconds) co_return std::unexpected(Refusal{5, "invalid number"});
  co_return co_await change_lock(lock_settings_.set_timeout(*seconds));
}

Task<DeviceConfigInterface::Response> DeviceConfigInterface::set_enabled(bool enabled) {
  const auto mode = enabled ? zeva::ControlMode::on : zeva::ControlMode::off;
  const auto switched = co_await switch_mode(detector_, mode);
  if (switched) co_return Response();
  log::error(log_target, "mode switch error: {}", switched.error());
  co_return std::unexpected(Refusal{0, "failed to change mode"});
}

Task<DeviceConfigInterface::Response> DeviceConfigInterface::change_lock(Task<LockSettings::Result> change) {
  const auto changed = co_await std::move(change);
  if (changed) co_return Response();
  if (changed.error() != LockRefusal::bad_timeout) co_return std::unexpected(Refusal{0, text_of(changed.error())});
  log::error(log_target, "Bad timeout: {}", text_of(changed.error()));
  co_return std::unexpected(Refusal{0, "bad timeout"});
}

}  // namespace dovedez::dbus::device_config
