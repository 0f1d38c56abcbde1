#include "trackvault/content_store/external_mqtt_link.h"

#include "audio_common/logging.h"
#include "json/json.h"

namespace trackvault::content_store {

namespace log = audio_common::log;
using postwire::Qos;

namespace {

constexpr std::string_view log_target = "trackvault::trackvault";

struct SchedulableEvent {
  std::string version = "1";
  std::int64_t timestamp;  // milliseconds since 1970
  tk_shared::Capabilities message;
};
constexpr auto describe(json::As<SchedulableEvent>) {
  return json::record("SchedulableEvent", json::open, json::member("version", &SchedulableEvent::version),
                      json::member("timestamp", &SchedulableEvent::timestamp),
                      json::member("message", &SchedulableEvent::message));
}

}  // namespace

void ExternalMqttLink::set_site_id(std::string site_id) {
  site_id_ = std::move(site_id);
  if (client_) center_rpc_client_.emplace(*client_, site_id_, clock_);
}

void ExternalMqttLink::publish_schedulable(tk_shared::Capabilities capabilities) {
  if (!center_rpc_client_ || !client_->is_connected()) return;
  const auto now = std::chrono::floor<std::chrono::milliseconds>(clock_.wall().time_since_epoch());
  const SchedulableEvent event{.timestamp = now.count(), .message = std::move(capabilities)};
  client_->publish(fmt::format("site/{}/event/trackvault/schedulable", site_id_), json::compact(event),
                   Qos::at_most_once, true);
}

void ExternalMqttLink::subscribe() {
  if (!center_rpc_client_) return;
  const std::string& topic = center_rpc_client_->return_topic();
  log::info(log_target, "Subscribing to external MQTT on topic: {}", topic);
  const auto subscribed = client_->subscribe(topic, Qos::at_most_once);
  if (!subscribed) log::error(log_target, "{}", subscribed.error());
}

void ExternalMqttLink::unsubscribe() {
  if (!center_rpc_client_) return;
  const std::string& topic = center_rpc_client_->return_topic();
  log::info(log_target, "Unsubscribing from external MQTT on topic: {}", topic);
  const auto unsubscribed = client_->unsubscribe(topic);
  if (!unsubscribed) log::error(log_target, "{}", unsubscribed.error());
}

}  // namespace trackvault::content_store
