// The store's link with the scheduler over the site's local broker: what can be scheduled goes out, ongoing states and
// triggers come in. It also watches over the site that all of this belongs to.
#pragma once

#include <string>

#include "async_mqtt_client/mqtt_client.h"
#include "trackvault/content_store/trackvault.h"

namespace trackvault::tk_scheduling {

inline constexpr const char* local_broker = "/run/sitewright/mosquitto/local/broker.sock";

// Runs until cancelled, as one task of the start-up. When the site is deleted, or this device is not its leader, it
// has the store delete what it holds, which ends the program.
audio_common::Task<> run(content_store::Trackvault& store, std::string site_settings_file,
                         async_mqtt_client::Connector connector = async_mqtt_client::unix_connector(local_broker),
                         audio_common::Clock& clock = audio_common::system_clock());

}  // namespace trackvault::tk_scheduling
