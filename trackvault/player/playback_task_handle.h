// The player as the store's requests see it: at most one playback. Loop thread; one request at a time.
// Await stop() before its end.
#pragma once

#include <memory>

#include "trackvault/player/playback_task.h"

namespace trackvault::player {

class PlaybackTaskHandle {
 public:
  explicit PlaybackTaskHandle(Surroundings surroundings) : surroundings_(std::move(surroundings)) {}

  audio_common::Task<> ensure_playback_task();   // play
  audio_common::Task<> send_pipeline_command();  // skip the rest of the current item
  audio_common::Task<> abort_and_report_stopped();
  audio_common::Task<> stop();  // the same without a report

 private:
  Surroundings surroundings_;
  std::unique_ptr<PlaybackTask> task_;
};

}  // namespace trackvault::player
