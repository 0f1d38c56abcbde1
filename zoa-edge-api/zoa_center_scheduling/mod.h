// Center scheduling: the advertisements and announcements that the center sends over the external broker are fetched,
// installed in the content store and the scheduler, enabled and deleted again. Loop thread.
#pragma once

#include "audio_common/uuid.h"
#include "zoa-edge-api/core/mqtt/mqtt_router.h"
#include "zoa-edge-api/core/mqtt/outgoing_queue.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Runs until it is cancelled, and its requests end with it; what they leave half done goes at the next start. A store
// file that can't be read ends the process: without it, deletions would be confirmed of schedules that play on.
Task<> run(audio_common::Uuid site_id, MqttRouter& router, postwire::PostWireClient link, OutgoingQueue& outgoing);

}  // namespace zoa_edge_api::zoa_center_scheduling
