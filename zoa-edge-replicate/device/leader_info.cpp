#include "zoa-edge-replicate/device/leader_info.h"

#include <fmt/format.h>
#include <mosquitto.h>

#include "base/owned.h"
#include "glib_support/log.h"
#include "zoa-edge-replicate/files/file_system.h"
#include "zoa-edge-replicate/files/site_files.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using namespace jansson_support;
using model::ErrorReason;

namespace {

constexpr const char* broker_socket = "/run/sitewright/mosquitto/local/broker.sock";
constexpr int keep_alive_seconds = 10;  // also ends the wait for a broker that is silent

model::Outcome connect_to_broker(mosquitto* client) {
  errno = 0;
  switch (const int result = mosquitto_connect(client, broker_socket, 0, keep_alive_seconds)) {
    case MOSQ_ERR_SUCCESS:
      return {};
    case MOSQ_ERR_INVAL:
      log_error("MQTT invalid parameters");
      return std::unexpected(ErrorReason::MQTTInvalidParams);
    case MOSQ_ERR_ERRNO:
      if (errno == ENOENT) return std::unexpected(ErrorReason::MQTTBrokerOffline);
      log_error("MQTT error {} {}", int{errno}, files::errno_text());
      break;
    default:
      log_error("MQTT unhandled response: {}", result);
  }
  return std::unexpected(ErrorReason::MQTTError);
}

model::Outcome publish_retained(const std::string& topic, const std::string& payload) {
  bool is_acknowledged = false;
  const base::Owned<mosquitto, mosquitto_destroy> client(mosquitto_new("zoa-edge-replicate", true, &is_acknowledged));
  if (!client) {
    log_error("MQTT no mosq");
    return std::unexpected(ErrorReason::MQTTError);
  }
  mosquitto_publish_callback_set(client.get(), [](mosquitto*, void* flag, int) { *static_cast<bool*>(flag) = true; });
  if (const auto connected = connect_to_broker(client.get()); !connected) return connected;
  const int length = static_cast<int>(payload.size());
  if (mosquitto_publish(client.get(), nullptr, topic.c_str(), length, payload.data(), 1, true) != MOSQ_ERR_SUCCESS) {
    log_error("MQTT publish failed");
    return std::unexpected(ErrorReason::MQTTPublish);
  }
  // Not the library's endless loop, which would reconnect for ever.
  while (!is_acknowledged) {
    const int result = mosquitto_loop(client.get(), -1, 1);
    if (result == MOSQ_ERR_SUCCESS || is_acknowledged) continue;
    log_warning("Mosquitto loop returned: {}", mosquitto_strerror(result));
    return std::unexpected(ErrorReason::MQTTPublish);
  }
  mosquitto_disconnect(client.get());
  return {};
}

}  // namespace

model::Outcome notify_followers(LeaderInfo what) {
  const Json settings = files::read_json_file(files::site_settings_path);
  if (!settings) {
    log_error("Settings could not be read, notification will not be sent");
    return std::unexpected(ErrorReason::UnknownError);
  }
  const auto text = [&](const char* key) { return member<std::string>(settings.get(), key); };
  const auto address = text("leaderAddress"), host = text("mqttBrokerHost"), serial = text("leaderSerialNumber"),
             site_id = text("siteId");
  if (!address || !host || !serial || !site_id) {
    log_error("Could not parse needed parameters from settings.");
    return std::unexpected(ErrorReason::UnknownError);
  }
  const Json info = object("audioSiteMqttVersion", "1.0", "data",
                           object("ipAddress", *address, "hostName", *host, "serialNumber", *serial));
  return publish_retained(fmt::format("site/{}/leader/info", *site_id),
                          what == LeaderInfo::Publish ? dump(info.get()) : "");
}

}  // namespace zoa_edge_replicate::device
