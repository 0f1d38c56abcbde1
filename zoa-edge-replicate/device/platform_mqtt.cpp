#include "zoa-edge-replicate/device/platform_mqtt.h"

#include <fmt/format.h>
#include <mosquitto.h>

#include "glib_support/handles.h"
#include "glib_support/log.h"
#include "jansson_support/jansson_support.h"

namespace zoa_edge_replicate::device {

using namespace glib_support;
using namespace jansson_support;

PlatformMqtt::PlatformMqtt() {
  mosquitto_lib_init();
  link_.reset(PostWire_new(nullptr));
  Text error;
  const int result = PostWire_init(link_.get(), base::out(error));
  if (result == POSTWIRE_OK) return;
  log_error("PostWire_init failed. Return code: {} String: {}", result, error ? error.get() : "");
  link_.reset();
  log_fatal("Programmer error. Could not setup to attempt to publish MQTT messages.");
}

PlatformMqtt::~PlatformMqtt() {
  link_.reset();
  mosquitto_lib_cleanup();
}

void PlatformMqtt::try_notify_committed_blocking(const std::string& site_id, const std::string& new_leader_address) {
  const std::string topic = fmt::format("site/{}/event/changeLeader", site_id);
  const Json event = object("timestamp", g_get_real_time() / 1000, "apiVersion", "1.0", "message",
                            object("status", "Completed", "newLeaderIp", new_leader_address));
  const std::string payload = dump(event.get());
  Text error;
  const int result = PostWire_publish(link_.get(), topic.c_str(), 0, payload.data(), static_cast<int>(payload.size()),
                                      0, 0, base::out(error));
  if (result == POSTWIRE_INACTIVE) {
    log_info("PostWire_publish failed. Center is not connected.");
  } else if (result != POSTWIRE_OK) {
    log_info("PostWire_publish failed. Return code: {} String: {}", result, error ? error.get() : "");
  }
}

}  // namespace zoa_edge_replicate::device
