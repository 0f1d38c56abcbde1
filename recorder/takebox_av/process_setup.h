// What the recorder changes of its process as a whole. The main thread's; failures are logged.
#pragma once

#include "recorder/takebox_av/exit_status.h"

namespace recorder {

// Logging, the heap and SIGPIPE.
Outcome prepare_process();

// To the account "streamer", if the process has the right to.
Outcome switch_user();

}  // namespace recorder
