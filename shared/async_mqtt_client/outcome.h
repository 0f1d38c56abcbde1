// What became of a request; shared by the exchange and by whoever waits for it.
#pragma once

#include "async_mqtt_client/mqtt_client.h"

namespace async_mqtt_client {

struct Request::Outcome {
  std::optional<std::expected<void, std::string>> result;
  std::optional<audio_common::Wakeup> known;  // made by the first who waits

  void set(std::expected<void, std::string> value) {
    result = std::move(value);
    if (known) known->notify_all();
  }
};

}  // namespace async_mqtt_client
