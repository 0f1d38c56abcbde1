#include "trackvault/player/playback_task_handle.h"

namespace trackvault::player {

using audio_common::Task;

Task<> PlaybackTaskHandle::ensure_playback_task() {
  if (task_ && !task_->ended()) co_return;
  if (task_) co_await task_->wait();  // the sound card plays out first
  task_ = std::make_unique<PlaybackTask>(surroundings_);
}

Task<> PlaybackTaskHandle::send_pipeline_command() {
  if (!task_ || !task_->skip()) co_await ensure_playback_task();
}

Task<> PlaybackTaskHandle::abort_and_report_stopped() {
  co_await stop();
  surroundings_.feedback->send_status(tk_shared::player_status::Stopped{});
}

Task<> PlaybackTaskHandle::stop() {
  if (task_) co_await task_->stop();
  task_.reset();
}

}  // namespace trackvault::player
