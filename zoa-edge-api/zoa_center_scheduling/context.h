// What the center's requests work with. Owned by the center scheduling task, which outlives them.
#pragma once

#include "audio_common/clock.h"
#include "zoa-edge-api/zoa_center_scheduling/cuecaster_client.h"
#include "zoa-edge-api/zoa_center_scheduling/database.h"
#include "zoa-edge-api/zoa_center_scheduling/trackvault_client.h"

namespace zoa_edge_api::zoa_center_scheduling {

// Each takes places of the store, for as long as its tracks are on their way.
inline constexpr std::size_t most_creations = 50;

struct Context {
  Database database;
  CuecasterClient cuecaster;
  TrackvaultClient trackvault;
  audio_common::Clock& clock;
  audio_common::Channel<Uuid> creations;  // holds one for each that is under way; the others wait for room
};

}  // namespace zoa_edge_api::zoa_center_scheduling
