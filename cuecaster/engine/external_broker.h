// The site's external broker: the scheduler announces its configuration there, and takes the center's music schedules
// where the configuration allows it. The functions are called under the context's lock; without a site they do nothing.
#pragma once

#include <memory>

#include "cuecaster/engine/context.h"
#include "http/server.h"

namespace cuecaster::engine {

void publish_configuration(const CuecasterContext& context);
void subscribe_external_api(const CuecasterContext& context);
void unsubscribe_external_api(const CuecasterContext& context);

// Handles what the link reports; runs as long as the service does. The server gives back what a change took.
Task<> external_mqtt_task(CuecasterContext& context, std::shared_ptr<postwire::Events> events, http::Server& server);

}  // namespace cuecaster::engine
