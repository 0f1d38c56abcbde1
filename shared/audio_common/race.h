// Tasks that belong together and end together: the loops of one connection, a link and the watch
// beside it.
#pragma once

#include <vector>

#include "audio_common/task.h"

namespace audio_common {

// Runs the tasks side by side until the first of them ends, cancels the others and waits for their
// end. Gives the place of the first; an exception that ended it goes on to the caller. A cancelled
// caller cancels them all.
Task<std::size_t> race(std::vector<Task<>> tasks);
Task<std::size_t> race(Task<> one, Task<> other);

// Runs the tasks side by side until the last of them has ended. An exception, or the caller's
// cancellation, ends them all as in a race.
Task<> together(std::vector<Task<>> tasks);

}  // namespace audio_common
