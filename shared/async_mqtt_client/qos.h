// How often an MQTT message arrives.
#pragma once

#include <cstdint>

namespace async_mqtt_client {

enum class Qos : std::uint8_t { at_most_once = 0, at_least_once = 1, exactly_once = 2 };

}  // namespace async_mqtt_client
