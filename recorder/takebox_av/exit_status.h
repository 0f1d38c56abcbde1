// How the program ends, as the recording manager reads it.
#pragma once

#include <expected>

namespace recorder {

// A switch of the user that fails ends it with that error's number.
enum class ExitStatus {
  Done = 0,  // also after an abort
  NoSerialNumber = 1,
  NoRecordingThread = 12,
  NoStreams = 19,
  InvalidArgument = 22,
  NoReadThread = 60,
  StreamFailed = 63,
  NoOutput = 79,
};

// Of one step of the start.
using Outcome = std::expected<void, ExitStatus>;

}  // namespace recorder
