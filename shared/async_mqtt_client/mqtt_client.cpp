#include "async_mqtt_client/mqtt_client.h"

#include "async_mqtt_client/outcome.h"
#include "async_mqtt_client/session.h"

namespace async_mqtt_client {

Connector unix_connector(std::string path) {
  return [path = std::move(path)] { return audio_common::connect_unix(path); };
}

Task<std::expected<void, std::string>> Request::wait(std::shared_ptr<Outcome> outcome) {
  if (!outcome->result && !outcome->known) outcome->known.emplace(co_await asio::this_coro::executor);
  while (!outcome->result) co_await outcome->known->wait();
  co_return *outcome->result;
}

MqttClient::MqttClient(asio::any_io_executor executor, MqttConnectOptions options)
    : session_(std::make_shared<Session>(executor, std::move(options))) {}
MqttClient::~MqttClient() = default;

namespace {

// A loop that is torn down with the process may outlive the client's owner.
Task<> run_session(std::shared_ptr<Session> session) { co_await session->run(); }

}  // namespace

Task<> MqttClient::run() { return run_session(session_); }

Request MqttClient::publish(std::string_view topic, std::string_view payload, Qos qos, bool retain, Offline offline) {
  return session_->exchanges.publish(topic, payload, qos, retain, offline);
}
Request MqttClient::subscribe(const std::vector<TopicFilter>& filters, Offline offline) {
  return session_->exchanges.subscribe(filters, offline);
}
Request MqttClient::unsubscribe(const std::vector<std::string>& filters, Offline offline) {
  return session_->exchanges.unsubscribe(filters, offline);
}

audio_common::Channel<Message>& MqttClient::messages() { return session_->messages; }
void MqttClient::disconnect() { session_->disconnect(); }

}  // namespace async_mqtt_client
