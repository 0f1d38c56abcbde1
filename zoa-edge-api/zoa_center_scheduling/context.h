// What the center's requests work with. Owned by the center scheduling task, which outlives them.
#pragma once

#include "audio_common/clock.h"
#include "zoa-edge-api/zoa_center_scheduling/cuecaster_client.h"
#include "zoa-edge-api/zoa_center_scheduling/database.h"
#include "zoa-edge-api/zoa_center_scheduling/trackvault_client.h"

namespace zoa_edge_api::zoa_center_scheduling {

struct Context {
  Database database;
  CuecasterClient cuecaster;
  TrackvaultClient trackvault;
  audio_common::Clock& clock;
};

}  // namespace zoa_edge_api::zoa_center_scheduling
