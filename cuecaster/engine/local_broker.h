// The scheduler's exchange with the schedulable services, over the site's local broker: their capabilities, the channel
// buttons and the playing sources come in; states, triggers and the chosen source go out.
#pragma once

#include <cstdint>
#include <string>

#include "async_mqtt_client/mqtt_client.h"
#include "cuecaster/engine/context.h"

namespace cuecaster::engine {

class LocalBroker {
 public:
  // The suffix makes the client's identifier the process's own. The site must be known by now.
  LocalBroker(const audio_common::asio::any_io_executor& loop, CuecasterContext& context, std::uint16_t id_suffix,
              async_mqtt_client::Connector connector);
  Task<> run();

 private:
  Task<> exchange();
  Task<> send_notifications();
  Task<> receive_messages();

  void receive(const async_mqtt_client::Message& message);
  void receive_capabilities(const std::string& service, std::string_view payload);
  void receive_channel_button(std::string_view payload);
  void receive_active_sources(std::string_view payload);

  CuecasterContext& context_;
  const std::string prefix_;  // of all topics: "site/ID/scheduling/"
  async_mqtt_client::MqttClient client_;
};

}  // namespace cuecaster::engine
