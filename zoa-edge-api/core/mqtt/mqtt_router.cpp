#include "zoa-edge-api/core/mqtt/mqtt_router.h"

#include "audio_common/logging.h"

namespace zoa_edge_api {

namespace {

namespace log = audio_common::log;

constexpr std::string_view log_target = "zoa_dezu_api::mqtt::router";
constexpr std::size_t subscription_bound = 128;

}  // namespace

Task<std::optional<Subscription::Item>> Subscription::receive() {
  while (payloads_.empty() && !closed_) co_await readable_.wait();
  if (lost_) co_return Lost{std::exchange(lost_, 0)};
  if (payloads_.empty()) co_return std::nullopt;
  Item item = std::move(payloads_.front());
  payloads_.pop_front();
  co_return item;
}

void Subscription::push(std::string payload) {
  if (payloads_.size() == subscription_bound) {
    payloads_.pop_front();
    ++lost_;
  }
  payloads_.push_back(std::move(payload));
  readable_.notify_one();
}

std::shared_ptr<Subscription> MqttRouter::subscribe(const std::string& topic) {
  auto& readers = topics_[topic];
  if (readers.empty() && link_.is_connected()) subscribe_on_broker(topic);
  return readers.emplace_back(std::make_shared<Subscription>(executor_));
}

void MqttRouter::subscribe_on_broker(const std::string& topic) {
  const auto subscribed = link_.subscribe(topic, postwire::Qos::at_most_once);
  if (!subscribed) log::warn(log_target, "Mqtt router, subsciption failed: {}", subscribed.error());
}

void MqttRouter::on_connected() {
  for (const auto& [topic, readers] : topics_) subscribe_on_broker(topic);
}

void MqttRouter::on_message(const postwire::Message& message) {
  const auto topic = topics_.find(message.topic);
  if (topic == topics_.end()) return;
  if (!api_calls_allowed_)
    return log::warn(log_target, "API calls over external MQTT are not allowed. Discarding a message on {}.",
                     message.topic);
  for (const auto& reader : topic->second) reader->push(message.payload);
}

void MqttRouter::close() {
  for (const auto& [topic, readers] : std::exchange(topics_, {})) {
    for (const auto& reader : readers) {
      reader->closed_ = true;
      reader->readable_.notify_all();
    }
  }
}

}  // namespace zoa_edge_api
