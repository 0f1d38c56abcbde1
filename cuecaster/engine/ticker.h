// The scheduler's heartbeat: once a second it lets the executor carry out what has come due. A tick with nothing due
// compares two times and allocates nothing. One task of the service.
#pragma once

#include "cuecaster/engine/context.h"

namespace cuecaster::engine {

// Runs until it is cancelled. Missed ticks follow one another without delay.
Task<> tick_every_second(CuecasterContext& context);

// One tick, under the context's lock. Moves a virtual clock on.
void tick(CuecasterContext& context);

}  // namespace cuecaster::engine
