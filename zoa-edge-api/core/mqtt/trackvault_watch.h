// The content store's database says whether API calls over the external broker are allowed. This follows it.
#pragma once

#include <string>

#include "audio_common/clock.h"
#include "zoa-edge-api/core/mqtt/mqtt_router.h"

namespace zoa_edge_api {

inline constexpr std::string_view trackvault_folder = "/etc/vereviz/trackvault";

// Sets the router's flag from the file as it is now: off where it is missing or doesn't read.
Task<> read_trackvault_db(MqttRouter& router, std::string folder);
// The same after every change of the file, until it is cancelled.
Task<> watch_trackvault_db(MqttRouter& router, std::string folder, audio_common::Clock& clock);

}  // namespace zoa_edge_api
