#include "dovedez/dbus/device_config_notifier.h"

#include "dovedez/utils/systemd.h"
#include "dovedez/zeva/conf.h"
#include "json/json.h"

namespace dovedez::dbus::device_config {

namespace {

using zeva_detector::DetectorEvent;
using Properties = std::vector<std::string>;

constexpr const char* systemd = "org.freedesktop.systemd1";
constexpr const char* client_unit = "/org/freedesktop/systemd1/unit/dovedez_2eservice";
constexpr const char* service_interface = "org.freedesktop.systemd1.Service";
constexpr const char* status_text = "StatusText";

constexpr bus_binding::PeerMethod subscribe{
    {systemd, "/org/freedesktop/systemd1", "org.freedesktop.systemd1.Manager"}, "Subscribe", "", nullptr};
constexpr bus_binding::PeerMethod get_unit_property{
    {systemd, client_unit, bus_binding::properties_interface}, "Get", "ss", "v"};
constexpr bus_binding::PeerMethod notify_service{
    {"com.dizo.DeviceConfig1", "/com/dizo/DeviceConfig1/Notification", "com.dizo.DeviceConfig1.Notification1"},
    "Notify",
    "s",
    nullptr};

struct DeviceConfigNotification {
  Properties properties;
  std::string notification_type = "UPDATE";
  std::string path = fmt::format("{}.v{}", unit_id, unit_version);
};
constexpr auto describe(json::As<DeviceConfigNotification>) {
  using T = DeviceConfigNotification;
  return json::record("DeviceConfigNotification", json::open, json::member("notificationType", &T::notification_type),
                      json::member("path", &T::path), json::member("properties", &T::properties));
}

// What the variant at the message's place says; empty for a text that isn't the client's.
std::optional<bool> read_connected(sd_bus_message* message) {
  const char* text;
  if (sd_bus_message_read(message, "v", "s", &text) <= 0) return std::nullopt;
  const auto status = utils::status_named(text);
  if (*text && !status) return std::nullopt;
  return status == utils::NotifyStatus::Connected;
}

// The same for a PropertiesChanged.
std::optional<bool> connected_in_changes(sd_bus_message* signal) {
  const char* name;
  if (sd_bus_message_read(signal, "s", &name) <= 0 || std::string_view(name) != service_interface ||
      sd_bus_message_enter_container(signal, 'a', "{sv}") <= 0)
    return std::nullopt;
  while (sd_bus_message_enter_container(signal, 'e', "sv") > 0 && sd_bus_message_read(signal, "s", &name) > 0) {
    if (std::string_view(name) == status_text) return read_connected(signal);
    if (sd_bus_message_skip(signal, "v") < 0 || sd_bus_message_exit_container(signal) < 0) break;
  }
  return std::nullopt;
}

class Notifier {
 public:
  Notifier(bus_binding::Connection& connection, DeviceConfigInterface::Status& status)
      : connection_(connection),
        status_(status),
        wakeup_(connection.runtime().executor()),
        connections_(connection.runtime().executor(), 16),
        events_(connection.runtime().executor(), 8),
        lock_changes_(zeva::watch_user_conf(connection.runtime())),
        lock_(zeva::ZevaUserConf::load().value_or(zeva::DeviceLock())) {
    connections_.wakes(wakeup_);
    events_.wakes(wakeup_);
    lock_changes_.wakes(wakeup_);
  }

  DeviceConfigHandle handle() { return DeviceConfigHandle(events_); }

  Task<> service_task() {
    co_await follow_client_unit();
    for (;;) {
      while (connections_.size() + lock_changes_.size() + events_.size() == 0) co_await wakeup_.wait();
      if (const auto connected = connections_.try_receive()) co_await notify(changes(*connected));
      if (const auto lock = lock_changes_.try_receive()) co_await notify(changes(*lock));
      if (const auto event = events_.try_receive()) co_await notify(changes(*event));
    }
  }

 private:
  Task<> follow_client_unit() {
    const auto subscribed = co_await connection_.call(subscribe);
    const bus_binding::Result<> followed = subscribed ? match_changes() : std::unexpected(subscribed.error());
    if (!followed) co_return log::error(log_target, "Could not follow the client's unit: {}", followed.error().text());
    const auto present = co_await connection_.call(get_unit_property, service_interface, status_text);
    status_.connected = present && read_connected(present->get()) == true;
  }

  bus_binding::Result<> match_changes() {
    return connection_.subscribe({systemd, client_unit, bus_binding::properties_interface, "PropertiesChanged"},
                                 [this](sd_bus_message* signal) {
                                   const auto connected = connected_in_changes(signal);
                                   // The newest one must never be the one that is lost.
                                   while (connected && !connections_.try_send(*connected)) connections_.try_receive();
                                 });
  }

  Properties changes(bool connected) {
    return std::exchange(status_.connected, connected) != connected ? Properties{"connected"} : Properties();
  }

  Properties changes(zeva::DeviceLock lock) {
    Properties changed;
    if (lock.enabled != lock_.enabled) changed.push_back("lock_enabled");
    if (lock.timeout_secs != lock_.timeout_secs) changed.push_back("lock_timeout");
    lock_ = lock;
    return changed;
  }

  Properties changes(DetectorEvent event) {
    if (event == DetectorEvent::Detected) return {"detected"};
    const bool enabled = event == DetectorEvent::Enabled;
    return std::exchange(status_.enabled, enabled) != enabled ? Properties{"enabled"} : Properties();
  }

  Task<> notify(Properties changed) {
    if (changed.empty()) co_return;
    const std::string text = json::compact(DeviceConfigNotification{std::move(changed)});
    const auto reply = co_await connection_.call(notify_service, text.c_str());
    if (!reply) log::error(log_target, "Could not update cu unit: {}", reply.error().text());
  }

  bus_binding::Connection& connection_;
  DeviceConfigInterface::Status& status_;
  Wakeup wakeup_;
  Channel<bool> connections_;
  Channel<DetectorEvent> events_;
  Channel<zeva::DeviceLock>& lock_changes_;
  zeva::DeviceLock lock_;
};

}  // namespace

DeviceConfigHandle start_notifier(bus_binding::Connection& connection, DeviceConfigInterface::Status& status) {
  Notifier& notifier = connection.runtime().make<Notifier>(connection, status);
  connection.runtime().spawn(notifier.service_task());
  return notifier.handle();
}

}  // namespace dovedez::dbus::device_config
